/*
 * Checks that classifyFile offers an import only where name and first bytes agree, and that the
 * name alone decides how a file is treated.
 */
import { expect, it } from "vitest";
import { classifyFile } from "./classify-file.ts";

/**
 * Latin-1 makes one byte of each character, so the escapes of the byte-order mark below give
 * exactly its three bytes.
 */
const bytes = (text: string) => Buffer.from(text, "latin1");

// The calendar has an extension in capitals and a byte-order mark, and the Evernote export has its
// root element only after a prologue; both must still be recognised.
it.each([
  ["a.pst", "!BDN", "outlook-pst"],
  ["a.sqlite", "SQLite format 3\0", "apple-notes"],
  ["a.ICS", "\xEF\xBB\xBFBEGIN:VCALENDAR", "ics-calendar"],
  ["a.vcf", "BEGIN:VCARD\r\n", "vcf-contacts"],
  ["a.mbox", "From ann@example.com Mon", "mbox"],
  ["a.enex", '<?xml version="1.0"?>\n<!DOCTYPE en-export SYSTEM "x">\n<en-export version="10">', "evernote"],
  ["a.edn", "#datascript/DB {:schema", "roam-research"],
])("knows by its first bytes that %s can be imported on its own", (name, head, datasource) => {
  const known = classifyFile(name, bytes(head));
  expect(known.promoteTarget).toMatchObject({ datasource, method: "signature" });
  expect(known.previewRenderers).toContain("promote");
  // Bytes that don't fit take away even the "promote" that the table lists for this extension.
  const other = classifyFile(name, bytes("something else"));
  expect(other.promoteTarget).toBeUndefined();
  expect(other.previewRenderers).not.toContain("promote");
  // With no bytes at all the name has to do, and the confidence drops to "possible".
  expect(classifyFile(name).promoteTarget).toMatchObject({
    datasource,
    confidence: "possible",
    method: "extension",
  });
});

// A name that is only ".md" has no extension, so it gets the treatment of an unknown file.
it.each([
  ["Letter.DOCX", { fileKind: "word-document", treatment: "blockify", blockifierKey: "word" }],
  ["a.heic", { fileKind: "image-unsupported", previewRenderers: ["base", "metadata"] }],
  [".md", { treatment: "reference", previewRenderers: ["base", "metadata"] }],
])("treats %s as what its name says", (name, classification) => {
  expect(classifyFile(name)).toMatchObject(classification);
});
