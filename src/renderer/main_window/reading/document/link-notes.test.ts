/*
 * Runs linkNotes on small texts with matching entities and checks the addresses, names and ranges
 * that come out. The last test passes the result through toContentTree, so that a wrongly moved
 * range would cut the children in the wrong places.
 */
import { expect, it } from "vitest";
import { textOf, toContentTree } from "../../content/content-tree.ts";
import { linkNotes } from "./link-notes.ts";

/**
 * Without a uid the target has no address: the brackets still give way to the name, but no link is
 * made.
 */
const note = (link: string, uid?: string) => ({
  entity_subtype: "markdown-note",
  entity_properties: { asset_uri: link, ...(uid && { target_uid: uid }) },
});
const picture = {
  relationship: "embedded",
  entity_properties: { asset_uri: "sea.png", resource_uri: "res://1.png" },
};

it("leads to the headings that links name, in other notes and in the same one", () => {
  const link = (url: string) => ({ type: "link", range: "[0..1)", attributes: { url } });
  // Only the first has an entity. The second gets its address from the 5 passed as ownId, and a
  // bare # names no heading, so it stays.
  const content = { text: "x", blocks: [], marks: [link("Kyoto.md#the%20city"), link("#below"), link("#")] };
  const { marks } = linkNotes(content, [note("Kyoto.md#the%20city", "Kyoto.md")], 5);
  expect(marks).toEqual(
    ["kestrune://internal/0/block/Kyoto.md#the%20city", "kestrune://internal/0/around/5#below", "#"].map(
      link,
    ),
  );
});

it("leads to the places in a Word document that its links name", () => {
  const link = (url: string) => ({ type: "link", range: "[0..1)", attributes: { url } });
  const properties = { url: "#price", target_uid: "word:book#cell:1" };
  const entity = { entity_subtype: "worddoc-link", entity_properties: properties };
  const { marks } = linkNotes({ text: "x", blocks: [], marks: [link("#price"), link("#x")] }, [entity]);
  expect(marks).toEqual(["kestrune://internal/0/block/word%3Abook%23cell%3A1", "#x"].map(link));
});

it("puts links and pictures in the place of their names, and leaves the formatting around them where it was", () => {
  const written = "Go to [[Kyoto|the city]], ![[sea.png|300]] or [[Nowhere#Inn]]; [[1, 2]] is bold.";
  // One more than in the written text, because the paragraph's marker stands before it.
  const bold = written.indexOf("bold") + 1;
  const content = {
    text: `\uFFFC${written}`,
    blocks: [{ type: "paragraph", parents: [], attributes: {} }],
    marks: [{ type: "strong", range: `[${bold}..${bold + 4})`, attributes: {} }],
  };
  const entities = [note("Kyoto", "places/Kyoto.md"), note("Nowhere#Inn"), picture];
  const [paragraph] = toContentTree(linkNotes(content, entities));
  const { children } = paragraph as Exclude<typeof paragraph, string | undefined>;
  // The three edits shorten the text by 10, 15 and 2, so the bold range now starts at 49 instead
  // of 76.
  expect(children.map((child) => (typeof child === "string" ? child : [child.type, textOf(child)]))).toEqual([
    "Go to ",
    ["link", "the city"],
    ", ",
    ["media", ""],
    " or Nowhere › Inn; [[1, 2]] is ",
    ["strong", "bold"],
    ".",
  ]);
  expect(children[1]).toMatchObject({ attributes: { url: "kestrune://internal/0/block/places%2FKyoto.md" } });
});
