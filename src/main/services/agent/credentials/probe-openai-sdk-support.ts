export interface OpenAISdkSupport {
  readonly responsesModelPathAvailable: boolean;
  readonly toolSearchAvailable: boolean;
}

/** Which of its optional forms a client of OpenAI has. They come and go with the library's versions. */
export function probeOpenAISdkSupport(client: unknown): OpenAISdkSupport {
  return {
    responsesModelPathAvailable: typeof memberOf(client, "responses") === "function",
    toolSearchAvailable: typeof memberOf(memberOf(client, "tools"), "toolSearch") === "function",
  };
}

// The client itself is a function.
function memberOf(value: unknown, name: string): unknown {
  const hasMembers = (typeof value === "object" && value !== null) || typeof value === "function";
  return hasMembers ? (value as Record<string, unknown>)[name] : undefined;
}
