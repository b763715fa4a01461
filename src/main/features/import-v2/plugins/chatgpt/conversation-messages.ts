import type { ChatGptMessage, ConversationMapping } from "./export-records.ts";

/** A message in its place in a conversation. */
export interface PlacedMessage {
  readonly message: ChatGptMessage;
  /** The message that it follows; null for a first one. Left out where the export tells nothing of that. */
  readonly follows?: ChatGptMessage | null;
}

/**
 * The messages of all branches of a conversation, by time. None stands before the one that it follows, whatever their
 * times say: an answer may have none.
 */
export function getConversationMessages(mapping: ConversationMapping): PlacedMessage[] {
  const nodes = new Map(Object.entries(mapping));
  const children = findChildren(nodes);
  const messages: (PlacedMessage & { readonly time: number })[] = [];
  for (const start of findStarts(nodes)) {
    const waiting: Step[] = [{ id: start, time: 0 }];
    while (waiting.length > 0) {
      const { id, follows, time: earliest } = waiting.pop()!;
      const node = nodes.get(id);
      if (!node) continue;
      // A node counts once, also where the links form a circle.
      nodes.delete(id);
      const { message } = node;
      const time = Math.max(earliest, message?.create_time || 0);
      if (message) messages.push({ message, follows: node.parent ? (follows ?? null) : follows, time });
      for (const child of [...children.get(id)!].reverse()) {
        waiting.push({ id: child, follows: message ?? follows ?? null, time });
      }
    }
  }
  return messages.sort((a, b) => a.time - b.time);
}

interface Step extends Pick<PlacedMessage, "follows"> {
  readonly id: string;
  readonly time: number;
}

type Nodes = ReadonlyMap<string, ConversationMapping[string]>;

/** Some exports link a conversation only from the questions to the answers, others only the other way round. */
function findChildren(nodes: Nodes): ReadonlyMap<string, ReadonlySet<string>> {
  const children = new Map<string, Set<string>>();
  for (const [id, node] of nodes) {
    const listed = node.children.filter(
      (child) => !hasParent(nodes, child) || nodes.get(child)!.parent === id,
    );
    children.set(id, new Set(listed));
  }
  for (const [id, { parent }] of nodes) children.get(parent ?? "")?.add(id);
  return children;
}

/** First the nodes to which nothing leads. From the others only what is in a circle is still to be found. */
function findStarts(nodes: Nodes): string[] {
  const listed = new Set([...nodes.values()].flatMap(({ children }) => children));
  const roots = [...nodes.keys()].filter((id) => !hasParent(nodes, id));
  return [...roots.filter((id) => !listed.has(id)), ...roots, ...nodes.keys()];
}

const hasParent = (nodes: Nodes, id: string): boolean => nodes.has(nodes.get(id)?.parent ?? "");
