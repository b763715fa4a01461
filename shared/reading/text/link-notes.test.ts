/*
 * Runs linkNotes over small texts with hand-made entities: links that are marked already, wiki
 * links inside and outside code, and a sentence that mixes notes, files and brackets that name
 * nothing known.
 */
import { expect, it } from "vitest";
import { linkNotes } from "./link-notes.ts";

/**
 * Without a uid the note has no address, as for one that is linked but not written yet.
 */
const note = (link: string, uid?: string) => ({
  entity_subtype: "markdown-note",
  entity_properties: { asset_uri: link, ...(uid && { target_uid: uid }) },
});
const link = (url: string, range = "[0..1)") => ({ type: "link", range, attributes: { url } });

it("leads to the notes, headings and places in Word documents that links name", () => {
  // No entity knows "#x", so that mark must come back unchanged, without `written`.
  const content = { text: "x", blocks: [], marks: [link("Kyoto.md#the%20city"), link("#price"), link("#x")] };
  const place = { url: "#price", target_uid: "word:book#cell:1" };
  const entities = [
    note("Kyoto.md#the%20city", "Kyoto.md"),
    { entity_subtype: "worddoc-link", entity_properties: place },
  ];
  // The heading is decoded before it is encoded again, or "%20" would turn into "%2520". The ":"
  // and "#" of the uid are encoded, so that they can't be taken for a heading.
  expect(linkNotes(content, entities).marks.map(({ attributes }) => attributes)).toEqual([
    { url: "kestrune://internal/0/block/Kyoto.md#the%20city", written: "Kyoto.md#the%20city" },
    { url: "kestrune://internal/0/block/word%3Abook%23cell%3A1", written: "#price" },
    { url: "#x" },
  ]);
});

it("leaves code as it is", () => {
  // The range covers the first link only: it starts at 1, behind the marker, and has nine
  // characters. The second starts at 11 and is replaced.
  const marks = [{ type: "code_inline", range: "[1..10)", attributes: {} }];
  const content = { text: "\uFFFC[[Kyoto]] [[Kyoto]]", blocks: [], marks };
  expect(linkNotes(content, [note("Kyoto", "Kyoto.md")]).text).toBe("\uFFFC[[Kyoto]] Kyoto");
});

it("puts links and pictures in the place of their names, and leaves the formatting around them where it was", () => {
  const written =
    "Go to [[Kyoto|the city]], ![[sea.png|300]] or [[Nowhere#Inn]]; [[1, 2]] is bold. [[a.pdf|Plan]]";
  // One more for the marker that stands before the written text.
  const bold = written.indexOf("bold") + 1;
  const content = {
    text: `\uFFFC${written}`,
    blocks: [{ type: "paragraph", parents: [], attributes: {} }],
    marks: [{ type: "strong", range: `[${bold}..${bold + 4})`, attributes: {} }],
  };
  const picture = {
    relationship: "embedded",
    entity_properties: { asset_uri: "sea.png", resource_uri: "res://1.png" },
  };
  const plan = { ...picture, entity_properties: { asset_uri: "a.pdf", resource_uri: "res://2.pdf" } };
  const entities = [note("Kyoto", "places/Kyoto.md"), note("Nowhere#Inn"), picture, plan];
  const { text, blocks, marks } = linkNotes(content, entities);
  // The width 300 is no name and disappears with its link, while "[[1, 2]]" has no target and
  // stays as written.
  expect(text).toBe("\uFFFCGo to the city, \uFFFC or Nowhere › Inn; [[1, 2]] is bold. \uFFFC");
  // One marker stands before the picture, so its block goes to index 1, inside the paragraph,
  // which isn't self-closing.
  expect(blocks[1]).toMatchObject({
    type: "media",
    parents: ["paragraph"],
    attributes: { resource_uri: "res://1.png" },
  });
  // The picture's new marker counts too, which puts this file at index 2. Its alias becomes `alt`,
  // as no "!" precedes the link.
  expect(blocks[2]).toMatchObject({ attributes: { resource_uri: "res://2.pdf", alt: "Plan" } });
  // Cutting the new text at each range shows whether the marks moved along with the edits.
  const marked = marks.map(({ range, attributes }) => {
    const [start, end] = String(range).match(/\d+/g)!.map(Number);
    return [text.slice(start, end), attributes];
  });
  expect(marked).toEqual([
    ["bold", {}],
    ["the city", { url: "kestrune://internal/0/block/places%2FKyoto.md", written: "[[Kyoto|the city]]" }],
    ["Nowhere › Inn", { written: "[[Nowhere#Inn]]" }],
  ]);
});
