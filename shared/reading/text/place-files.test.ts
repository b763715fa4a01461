/*
 * Checks both ways in which a file beside the text gets flagged as placed: an Evernote placeholder
 * that is resolved by its hash, and a media block that already shows the same file.
 */
import { expect, it } from "vitest";
import { placeFiles } from "./place-files.ts";

it("puts a file in its place, and not beside the text as well", () => {
  // The hash is lower case here and "AB" in the block, so the match must ignore case.
  const file = { md5_hash: "ab", sha256: "1", resource_uri: "res://1.png" };
  const blocks = [
    { type: "media", attributes: { source: "metadata", sha256: "1" } },
    { type: "evernote_media", parents: ["paragraph"], attributes: { hash: "AB" } },
    { type: "evernote_media", attributes: { hash: "cd" } },
  ];
  // The resolved block keeps its parents but takes all its attributes from the file. No file has
  // the hash "cd", so that block stays as it is.
  expect(placeFiles({ text: "", blocks, marks: [] }, [{ entity_properties: file }]).blocks).toEqual([
    { type: "media", attributes: { source: "metadata", sha256: "1", isPlaced: true } },
    { type: "media", parents: ["paragraph"], selfClosing: true, attributes: file },
    blocks[2],
  ]);
});

it("lists no file beside a text that shows it, as one that the text also links to", () => {
  const beside = (sha256: string) => ({ type: "media", attributes: { source: "metadata", sha256 } });
  const shown = { type: "media", parents: ["paragraph"], attributes: { sha256: "1" } };
  const content = { text: "", blocks: [shown, beside("1"), beside("2")], marks: [] };
  // Even without entities, the equal sha256 is enough for the flag, and "2" stays unflagged
  // because no text shows it.
  expect(placeFiles(content, []).blocks.map(({ attributes }) => attributes)).toEqual([
    shown.attributes,
    { source: "metadata", sha256: "1", isPlaced: true },
    beside("2").attributes,
  ]);
});
