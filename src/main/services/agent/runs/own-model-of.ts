/** Conversations with programs outside name a model that is none of ours. */
export function ownModelOf(model: unknown): string | undefined {
  return typeof model === "string" && model !== "" && !model.startsWith("external:") ? model : undefined;
}
