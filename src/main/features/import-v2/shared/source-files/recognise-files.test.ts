import { expect, it } from "vitest";
import { recogniseFiles } from "./recognise-files.ts";

interface Case {
  /** Paths of what was chosen now. */
  readonly chosen: readonly string[];
  /** Of each earlier file, how many entries it had, and how many of these each chosen file has. */
  readonly earlier: Readonly<Record<string, readonly [count: number, ...found: number[]]>>;
  /** Where the earlier ones lay, as far as the vault knows. Files at the same path have the same content. */
  readonly noted?: Readonly<Record<string, string>>;
  readonly names: readonly unknown[];
}

const MARKED = expect.stringMatching(/^Notes-[0-9a-f]{8}\.enex$/);

it.each<[string, Case]>([
  ["of the same name", { chosen: ["/Notes.enex"], earlier: { "Notes.enex": [9, 1] }, names: ["Notes.enex"] }],
  [
    "of the same name with nothing in common",
    { chosen: ["/Notes.enex"], earlier: { "Notes.enex": [9, 0] }, names: [MARKED] },
  ],
  [
    "that a browser has numbered",
    { chosen: ["/Notes (2).enex"], earlier: { "Notes.enex": [9, 1] }, names: ["Notes.enex"] },
  ],
  [
    "that was told from another one",
    {
      chosen: ["/Notes.enex"],
      earlier: { "Notes-0123abcd.enex": [9, 1], "Notes-4567abcd.enex": [9, 3] },
      names: ["Notes-4567abcd.enex"],
    },
  ],
  [
    "of a new name with half of the entries",
    { chosen: ["/New.enex"], earlier: { "Notes.enex": [8, 4] }, names: ["Notes.enex"] },
  ],
  [
    "of a new name with fewer",
    { chosen: ["/New.enex"], earlier: { "Notes.enex": [9, 4] }, names: ["New.enex"] },
  ],
  [
    "into which most notes of another one were moved",
    {
      chosen: ["/Travel.enex"],
      earlier: { "Inbox.enex": [20, 11], "Travel.enex": [5, 5] },
      names: ["Travel.enex"],
    },
  ],
  [
    "without its notes, into which those of another one were moved",
    {
      chosen: ["/Travel (1).enex"],
      earlier: { "Inbox.enex": [20, 11], "Travel.enex": [5, 0] },
      names: ["Travel (1).enex"],
    },
  ],
  [
    "with the same content, whatever it is called",
    {
      chosen: ["/a/Notes.enex", "/b/New.enex"],
      earlier: { "Notes.enex": [9, 9, 9], "Old.enex": [0, 0, 0] },
      noted: { "Notes.enex": "/b/New.enex", "Old.enex": "/a/Old.enex" },
      names: [MARKED, "Notes.enex"],
    },
  ],
])("knows a file %s", (_, { chosen, earlier, noted = {}, names }) => {
  const describe = (path: string) => ({ path, checksum: path });
  const found = recogniseFiles(
    chosen.map((path) => ({ name: path.replace(/.*\//, ""), ...describe(path) })),
    Object.entries(earlier).map(([name, [count, ...counts]]) => ({
      name,
      count,
      found: new Map(counts.map((each, index) => [chosen[index]!.replace(/.*\//, ""), each])),
    })),
    Object.entries(noted).map(([name, path]) => ({ name, ...describe(path) })),
  );
  expect([...found.values()]).toEqual(names);
});
