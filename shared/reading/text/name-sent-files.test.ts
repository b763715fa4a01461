/*
 * Checks which files count as sent with a message: those whose source is "metadata", named by
 * filename or else by `alt`, and only for the types Message and Turn.
 */
import { expect, it } from "vitest";
import { nameSentFiles } from "./name-sent-files.ts";

it("names what was sent with a message, but no file that has its place in a text", () => {
  const file = (attributes: object) => ({ type: "media", attributes });
  const blocks = [
    file({ filename: "contract.pdf", source: "metadata" }),
    file({ filename: null, alt: "Image", source: "metadata" }),
    file({ filename: "plan.png" }),
  ];
  const read = { text: "\uFFFC\uFFFC\uFFFC", blocks, marks: [] };
  const sent = ["![[contract.pdf]]", "![[Image]]"];
  for (const type of ["Message", "Turn"]) {
    expect(nameSentFiles(read, { entity: { type } })).toEqual(sent);
  }
  expect(nameSentFiles(read, { entity: { type: "Email" } })).toEqual([]);
  // The file's text was extracted and it has no resource_uri, so the blocks of that text name it
  // and it drops out here.
  const isBelow = { entity_properties: { file_name: "contract.pdf", has_extracted_text: true } };
  const metadata = { entity: { type: "Turn" }, component_entities: [isBelow] };
  expect(nameSentFiles(read, metadata)).toEqual(["![[Image]]"]);
});
