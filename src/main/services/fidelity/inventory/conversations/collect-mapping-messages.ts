import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";

/** The messages of all branches of a conversation, each before those that follow it. */
export function collectMappingMessages(mapping: unknown): PlainRecord[] {
  const nodes = new Map(Object.entries(isRecord(mapping) ? mapping : {}).filter(isNode));
  const followers = findFollowers(nodes);
  const isRoot = ([, { parent }]: readonly [string, PlainRecord]) => !nodes.has(String(parent));
  const waiting = [...nodes]
    .filter(isRoot)
    .map(([id]) => id)
    .reverse();
  const visited = new Set<string>();
  const messages: PlainRecord[] = [];
  while (waiting.length > 0) {
    const id = waiting.pop()!;
    const node = nodes.get(id);
    if (!node || visited.has(id)) continue;
    visited.add(id);
    if (isRecord(node.message)) messages.push(node.message);
    for (const child of childrenOf(node)
      .concat(followers.get(id) ?? [])
      .reverse())
      waiting.push(child);
  }
  return messages;
}

const isNode = (entry: [string, unknown]): entry is [string, PlainRecord] => isRecord(entry[1]);

const childrenOf = ({ children }: PlainRecord): string[] =>
  Array.isArray(children) ? children.map(String) : [];

/** Some exports link a conversation only from the answers to the questions. */
function findFollowers(nodes: ReadonlyMap<string, PlainRecord>): ReadonlyMap<string, string[]> {
  const followers = new Map<string, string[]>();
  for (const [id, { parent }] of nodes) {
    const known = followers.get(String(parent));
    if (known) known.push(id);
    else followers.set(String(parent), [id]);
  }
  return followers;
}
