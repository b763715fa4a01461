const OFF: ReadonlySet<string> = new Set(["0", "false", "no", "off"]);
const ON: ReadonlySet<string> = new Set(["1", "true", "yes", "on"]);

/** Whether a model server is looked for at its usual address when none is configured. Tests find none, unless they ask. */
export function isLocalServerAutoDiscoverEnabled(environment: NodeJS.ProcessEnv = process.env): boolean {
  const choice = environment.LOCAL_SERVER_AUTO_DISCOVER?.trim().toLowerCase() ?? "";
  if (OFF.has(choice)) return false;
  return ON.has(choice) || environment.NODE_ENV !== "test";
}
