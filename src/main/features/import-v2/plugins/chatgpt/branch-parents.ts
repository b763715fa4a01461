import type { ChatGptMessage, ConversationMapping } from "./export-records.ts";

/**
 * The messages, in the order of their blocks, that don't follow the one before them, each with the id of the one that
 * they do follow; null for a first one. They tell where a question was edited or an answer given anew.
 */
export function findBranchParents(
  mapping: ConversationMapping,
  messages: readonly ChatGptMessage[],
): ReadonlyMap<ChatGptMessage, string | null> {
  const nodes = new Map(Object.entries(mapping));
  const placed = new Set(messages);
  /** What follows a node without a message follows this one. */
  const stoodFor = new Map<string, string | null>();
  const parents = new Map<ChatGptMessage, string | null>();
  for (const { message, parent } of nodes.values()) {
    if (message && placed.has(message)) parents.set(message, findMessage(parent));
  }
  for (const [index, message] of messages.entries()) {
    if (parents.get(message) === (messages[index - 1]?.id ?? null)) parents.delete(message);
  }
  return parents;

  function findMessage(nodeId: string | null | undefined): string | null {
    const passed: string[] = [];
    let found: string | null = null;
    for (let id = nodeId; id; id = nodes.get(id)?.parent) {
      const message = nodes.get(id)?.message;
      found = message && placed.has(message) ? message.id : (stoodFor.get(id) ?? null);
      if (found !== null || stoodFor.has(id)) break;
      stoodFor.set(id, null);
      passed.push(id);
    }
    for (const id of passed) stoodFor.set(id, found);
    return found;
  }
}
