import type { ChatGptMessage, ConversationMapping } from "./export-records.ts";

/** The messages of all branches of a conversation, by time. Nodes that no root leads to are left out. */
export function getConversationMessages(mapping: ConversationMapping): ChatGptMessage[] {
  const nodes = new Map(Object.entries(mapping));
  const waiting = [...nodes.keys()].filter((id) => !nodes.has(nodes.get(id)?.parent ?? "")).reverse();
  const messages: ChatGptMessage[] = [];
  while (waiting.length > 0) {
    const id = waiting.pop()!;
    const node = nodes.get(id);
    if (!node) continue;
    // A node counts once, also where the links form a circle.
    nodes.delete(id);
    if (node.message) messages.push(node.message);
    for (const child of node.children.toReversed()) waiting.push(child);
  }
  return messages.sort((a, b) => (a.create_time || 0) - (b.create_time || 0));
}
