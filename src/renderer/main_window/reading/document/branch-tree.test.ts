import { describe, expect, it } from "vitest";
import { type BranchChoices, BranchTree } from "./branch-tree.ts";
import { storedRows, THOUGHTS, turn } from "./testing/stored-rows.ts";

/** A turn by its text, and the one that it follows where that isn't the one before. */
type Said = readonly [
  role: "user" | "assistant" | "thoughts" | "tool" | "picture" | "nothing",
  text: string,
  parent?: string | null,
];

const NONE: BranchChoices = new Map();
const HIDDEN = { display_metadata: { shouldDisplay: false } };
const STORED_ROLES: Readonly<Record<string, string>> = { picture: "tool", nothing: "assistant" };
const PICTURE = { type: "media", selfClosing: true, attributes: { role: "attachment" } };

/** What is read, with the forks on the way. */
function read(turns: readonly Said[], ...wanted: readonly string[]) {
  const rows = storedRows(
    turns.map(([role, text, parent]) => {
      const original = { id: text, ...(parent !== undefined && { parent }) };
      if (role === "thoughts") return [1, text, { ...THOUGHTS, original }];
      return [1, text, turn(STORED_ROLES[role] ?? role, [], { original, ...(role === "tool" && HIDDEN) })];
    }),
  ).map((row, index) => {
    const [role] = turns[index]!;
    if (role === "picture") return { ...row, aside: null, attachments: [PICTURE] };
    return role === "nothing" ? { ...row, hasText: false } : row;
  });
  const tree = new BranchTree(rows);
  const idOf = (text: string) => rows.find(({ source }) => source === text)!.id;
  const choices = wanted.reduce<BranchChoices>((chosen, text) => tree.chooseFor(idOf(text), chosen), NONE);
  const { hidden, forks } = tree.findPath(choices);
  return rows.flatMap(({ id, source }) => {
    if (hidden.has(id)) return [];
    const fork = forks.get(id);
    return fork ? `${source} (${fork.kind} ${fork.turns.indexOf(id) + 1} of ${fork.turns.length})` : source;
  });
}

const EDITED: readonly Said[] = [
  ["user", "Q1"],
  ["assistant", "A1"],
  ["user", "Q2"],
  ["assistant", "A2"],
  ["user", "Q1 edited", null],
  ["thoughts", "T3"],
  ["assistant", "A3"],
  ["thoughts", "T4", "Q1 edited"],
  ["assistant", "A4"],
];

describe("a conversation with branches", () => {
  it("shows the newest one at first, and tells at each fork that there are others", () => {
    expect(read(EDITED)).toEqual(["Q1 edited (question 2 of 2)", "T4 (answer 2 of 2)", "A4"]);
  });

  it("shows the branch of any turn that somebody looks for, and goes back to what was chosen in another", () => {
    expect(read(EDITED, "A2")).toEqual(["Q1 (question 1 of 2)", "A1", "Q2", "A2"]);
    const chosen = ["Q1 edited (question 2 of 2)", "T3 (answer 1 of 2)", "A3"];
    expect(read(EDITED, "A3")).toEqual(chosen);
    expect(read(EDITED, "A3", "A2", "Q1 edited")).toEqual(chosen);
  });

  it("offers a reply that was stopped while still thinking, but shows the finished one", () => {
    const turns: readonly Said[] = [
      ["user", "Q"],
      ["assistant", "A"],
      ["thoughts", "T", "Q"],
    ];
    expect(read(turns)).toEqual(["Q", "A (answer 1 of 2)"]);
    expect(read(turns, "T")).toEqual(["Q", "T (answer 2 of 2)"]);
  });

  it("offers all answers in one place where some begin with a turn that says nothing", () => {
    const turns: readonly Said[] = [
      ["user", "Q"],
      ["nothing", "N1"],
      ["assistant", "A1"],
      ["assistant", "A2", "N1"],
      ["nothing", "N2", "Q"],
      ["assistant", "A3"],
    ];
    expect(read(turns)).toEqual(["Q", "N1", "N2", "A3 (answer 3 of 3)"]);
  });

  it.each<[string, readonly Said[]]>([
    [
      "results that came out of order",
      [
        ["user", "Q"],
        ["tool", "second", "first"],
        ["tool", "first", "Q"],
        ["assistant", "A", "second"],
      ],
    ],
    [
      "several results of one request",
      [
        ["user", "Q"],
        ["thoughts", "request"],
        ["picture", "one"],
        ["picture", "two", "request"],
      ],
    ],
    [
      "a circle",
      [
        ["user", "Q"],
        ["assistant", "A", "B"],
        ["assistant", "B", "A"],
      ],
    ],
  ])("shows everything of %s", (_, turns) => {
    expect(read(turns)).toEqual(turns.map(([, text]) => text));
  });
});
