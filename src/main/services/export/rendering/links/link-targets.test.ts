import { expect, it } from "vitest";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { WrittenLink } from "../../transform/link-target.ts";
import { relinkText } from "../../transform/relink-text.ts";
import { planDocuments } from "../plan-documents.ts";
import { openRendering } from "../testing/open-rendering.ts";
import { LinkTargets } from "./link-targets.ts";

const PICTURE = `res://${"a".repeat(64)}.png`;
const SEA = {
  component_entities: [
    { entity_properties: { asset_uri: "../../a b.png", filename: "a b.png", resource_uri: PICTURE } },
  ],
  definitions: ["[sea]: <../../a b.png>"],
};

/** Notes of a folder, some of which had to get other names. The last one has the links. */
async function openNotes(targetFormat: string) {
  const note = (id: number, source_uid: string) => ({
    id,
    source_uid,
    content: source_uid.replace(/.*\/|\.md$/g, ""),
  });
  const notes = [
    note(1, "What is love?.md"),
    note(2, "sub/a: b.md"),
    note(3, "Home.md"),
    note(4, "sub/c.md"),
    note(6, "HOME.md"),
    note(7, "log.markdown"),
  ];
  const part = { id: 5, container: 4, content: "![](<../../a b.png>)", metadata: SEA };
  const { context, tempDb } = await openRendering([...notes, part], { targetFormat }, "markdown");
  await planDocuments(context);
  const targets = LinkTargets.of(tempDb);
  const find = (written: WrittenLink, metadata: PlainRecord = {}) =>
    targets.find(written, { rootId: 4, metadata });
  const relink = (content: string, metadata: PlainRecord) =>
    relinkText({ content, metadata }, (written) =>
      targets.findInPlace(written, { rootId: 4, metadata, content }),
    );
  return { find, relink };
}

it.each<[string, string?, PlainRecord?]>([
  [
    "[[What is love?]] [[what is love?#Verse|it]]",
    "[[What is love-|What is love?]] [[What is love-#Verse|it]]",
  ],
  ["![[What is love?]] [[sub/a: b]]", "![[What is love-]] [[sub/a- b|sub/a: b]]"],
  ["| [[a: b]] |", "| [[a- b\\|a: b]] |", { blockType: "table" }],
  ["[it](../What%20is%20love%3F.md#x) [it](<a: b.md>)", "[it](../What%20is%20love-.md#x) [it](<a- b.md>)"],
  ['[it]: a:%20b.md "It"', '[it]: a-%20b.md "It"'],
  ["`[[What is love?]]` [[Home]] [[love?]] [x](../Home.md) [x](../home) [[sea.png]] [[#Top]]"],
  ["[it](../log.markdown#x) [it](../log) [[../log]]", "[it](../log.md#x) [it](../log) [[../log]]"],
  ["[^3]: What%20is%20love%3F.md (2017), p. 12"],
  ["[it](What%20is%20love%3F.md)"],
  ["```\n[[What is love?]]\n```", undefined, { blockType: "code" }],
  ["![x](<../../a b.png>) [y](z.md)", "![x](<../resources/a b.png>) [y](z.md)", SEA],
  [
    "![x][Sea] and [sea], not [x]",
    "![x](../resources/a%20b.png) and [sea](../resources/a%20b.png), not [x]",
    SEA,
  ],
  ['<img alt="x" src="../../a b.png">', '<img alt="x" src="../resources/a%20b.png">', SEA],
])(
  "changes nothing in a note but links to what had to move: %s",
  async (text, expected = text, metadata = {}) => {
    const { relink } = await openNotes("markdown");
    expect(relink(text, metadata)).toBe(expected);
  },
);

it("knows what a link leads to, whatever its source calls that", async () => {
  const { find } = await openNotes("roam-json");
  const home = { kind: "document", path: "./Home.json", title: "Home" };
  const links: WrittenLink[] = [
    { link: "../Home.md#top" },
    { link: "Home", isByName: true },
    { link: "kestrune://internal/1/root/home" },
    { link: "kestrune://internal/1/block/Home.md#top" },
    { link: "evernote:///view/1/s1/a/a/", shown: "Home" },
  ];
  for (const link of links) expect(find(link), link.link).toMatchObject(home);
  const other = { link: "kestrune://internal/1/root/home", shown: "HOME" };
  expect(find(other), "its address is the same").toMatchObject({ title: "HOME" });
  expect(find({ link: PICTURE })).toMatchObject({ kind: "file", path: "resources/a b.png" });
  expect(find({ link: "../../a b.png" }, SEA)).toMatchObject({ kind: "file" });
  expect(find({ link: "old/a b.png" }, SEA), "only the name is the same").toMatchObject({ kind: "address" });
  expect(find({ link: "https://a.org/Home.md" })).toEqual({
    kind: "address",
    address: "https://a.org/Home.md",
  });
  expect(find({ link: "kestrune://internal/1/block/uid-5" })).toEqual({ kind: "block", uid: "uid-5" });
  const gone = "kestrune://internal/1/block/gone";
  expect(find({ link: gone, written: "[[Gone]]" })).toBeUndefined();
  expect(find({ link: gone, written: "gone.md#may" })).toEqual({ kind: "address", address: "gone.md#may" });
});
