import { expect, it } from "vitest";
import { placeFiles } from "./place-files.ts";

it("puts a file in its place, and not beside the text as well", () => {
  const file = { md5_hash: "ab", sha256: "1", resource_uri: "res://1.png" };
  const blocks = [
    { type: "media", attributes: { source: "metadata", sha256: "1" } },
    { type: "evernote_media", parents: ["paragraph"], attributes: { hash: "AB" } },
    { type: "evernote_media", attributes: { hash: "cd" } },
  ];
  expect(placeFiles({ text: "", blocks, marks: [] }, [{ entity_properties: file }]).blocks).toEqual([
    { type: "media", attributes: { source: "metadata", sha256: "1", isPlaced: true } },
    { type: "media", parents: ["paragraph"], selfClosing: true, attributes: file },
    blocks[2],
  ]);
});
