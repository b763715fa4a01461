import type { Nodes, Root } from "mdast";
import { splitsCharacter } from "./split-message.ts";

type Literal = Extract<Nodes, { value: string }>;
type Fits = (node: Nodes) => boolean;

/** Cuts an answer between its blocks where possible, else within them: each part keeps the markup around it. */
export function splitAnswer(root: Root, fits: (root: Root) => boolean): Root[] {
  return cut(root, fits as Fits) as Root[];
}

function cut(node: Nodes, fits: Fits): Nodes[] {
  if (fits(node)) return [node];
  if ("value" in node) return cutValue(node, fits);
  if (!("children" in node)) return [node];

  const withChildren = (children: readonly Nodes[]) => ({ ...node, children }) as Nodes;
  const parts = node.children.flatMap((child) => cut(child, (part) => fits(withChildren([part]))));
  const groups = groupGreedily(parts, (group) => fits(withChildren(group))).map(withChildren);
  return groups.map((group, index) =>
    group.type === "listItem" && index > 0 ? { ...group, data: { marker: "" } } : group,
  );
}

function groupGreedily(parts: readonly Nodes[], fits: (group: readonly Nodes[]) => boolean): Nodes[][] {
  const groups: Nodes[][] = [];
  for (let start = 0; start < parts.length; start += groups.at(-1)?.length ?? 0) {
    const room = findRoom(parts.length - start, (count) => fits(parts.slice(start, start + count)));
    groups.push(parts.slice(start, start + room));
  }
  return groups;
}

function cutValue(node: Literal, fits: Fits): Nodes[] {
  const withValue = (value: string): Nodes => ({ ...node, value });
  const fitsValue = (value: string) => fits(withValue(value));
  const parts: Nodes[] = [];
  let rest = node.value;
  while (rest && !fitsValue(rest)) {
    // The markup around it leaves no room at all, such as a link with a huge address.
    if (!fitsValue(rest.slice(0, 1))) return [node];
    const end = findGoodEnd(
      rest,
      findRoom(rest.length, (length) => fitsValue(rest.slice(0, length))),
    );
    const value = rest.slice(0, end);
    parts.push(withValue(node.type === "code" ? value.replace(/\n$/, "") : value));
    rest = rest.slice(end);
  }
  return rest ? [...parts, withValue(rest)] : parts;
}

/** How many of `available` fit, at least one. */
function findRoom(available: number, fits: (count: number) => boolean): number {
  let fitting = 1;
  let tooMany = 2;
  while (tooMany <= available && fits(tooMany)) [fitting, tooMany] = [tooMany, tooMany * 2];
  tooMany = Math.min(tooMany, available + 1);
  while (tooMany - fitting > 1) {
    const middle = Math.floor((fitting + tooMany) / 2);
    if (fits(middle)) fitting = middle;
    else tooMany = middle;
  }
  return fitting;
}

function findGoodEnd(text: string, room: number): number {
  for (const separator of ["\n", " "]) {
    const end = text.lastIndexOf(separator, room - 1) + 1;
    if (end > room / 2) return end;
  }
  return room > 1 && splitsCharacter(text, room) ? room - 1 : room;
}
