import { expect, it } from "vitest";
import { textOf, toContentTree } from "../../content/content-tree.ts";
import { linkNotes } from "./link-notes.ts";

const note = (link: string, uid?: string) => ({
  entity_subtype: "markdown-note",
  entity_properties: { asset_uri: link, ...(uid && { target_uid: uid }) },
});
const picture = {
  relationship: "embedded",
  entity_properties: { asset_uri: "sea.png", resource_uri: "res://1.png" },
};

it("puts links and pictures in the place of their names, and leaves the formatting around them where it was", () => {
  const written = "Go to [[Kyoto|the city]], ![[sea.png|300]] or [[Nowhere#Inn]]; [[1, 2]] is bold.";
  const bold = written.indexOf("bold") + 1;
  const content = {
    text: `\uFFFC${written}`,
    blocks: [{ type: "paragraph", parents: [], attributes: {} }],
    marks: [{ type: "strong", range: `[${bold}..${bold + 4})`, attributes: {} }],
  };
  const entities = [note("Kyoto", "places/Kyoto.md"), note("Nowhere#Inn"), picture];
  const [paragraph] = toContentTree(linkNotes(content, entities));
  const { children } = paragraph as Exclude<typeof paragraph, string | undefined>;
  expect(children.map((child) => (typeof child === "string" ? child : [child.type, textOf(child)]))).toEqual([
    "Go to ",
    ["link", "the city"],
    ", ",
    ["media", ""],
    " or Nowhere › Inn; [[1, 2]] is ",
    ["strong", "bold"],
    ".",
  ]);
  expect(children[1]).toMatchObject({
    attributes: { url: "kestrune://internal/0/block/places%2FKyoto.md" },
  });
});
