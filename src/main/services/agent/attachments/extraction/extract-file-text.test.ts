import { constants, deflateSync } from "node:zlib";
import { expect, it } from "vitest";
import { textAt, tinyPdf } from "../../../../features/import-v2/shared/pdf/testing/tiny-pdf.ts";
import { zipOf } from "../testing/zip-of.ts";
import { extractFileText } from "./extract-file-text.ts";
import { MAX_UNPACKED_BYTES } from "./max-unpacked-bytes.ts";
import { readFileText } from "./read-file-text.ts";

const SHEET = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

const read = async (fileName: string, content: Buffer | string, mimeType?: string) =>
  (await extractFileText({ buffer: Buffer.from(content), fileName, mimeType })).text;

it("reads documents of all kinds", async () => {
  const document = `<w:p><w:pPr><w:tabs><w:tab/></w:tabs></w:pPr><w:r><w:t>A</w:t></w:r><w:r>
    <w:t xml:space="preserve">n external </w:t></w:r><w:t>link</w:t></w:p><w:p/><w:p w:rsidR="1"><w:t>Dear</w:t><w:tab/>
    <w:t>Ada &amp;lt; Bob</w:t><w:br/><w:t> </w:t><w:t>Bye</w:t></w:p>`;
  expect(await read("a.DOCX", await zipOf({ "word/document.xml": document }))).toBe(
    "An external link\nDear\tAda &lt; Bob\nBye",
  );

  const letter = '<w:p><w:pPr><w:framePr w:dropCap="drop"/></w:pPr><w:t>D</w:t></w:p>';
  const renamed = await zipOf({
    "_rels/.rels": '<a><Relationship Id="r1" Type="x/officeDocument" Target="word/document2.xml"/></a>',
    "word/document2.xml": `${letter}<w:p w:rsidR="1"><w:t>ear</w:t></w:p><w:p><w:t>Ada</w:t></w:p>`,
  });
  expect(await read("a.docx", renamed)).toBe("Dear\nAda");

  const workbook = await zipOf({
    "xl/worksheets/sheet1.xml": `<c t="inlineStr"><is><t>inline</t></is></c><c><v>42</v></c>`,
    "xl/sharedStrings.xml":
      "<x:si><x:r><x:t>sha</x:t></x:r><x:t>red</x:t></x:si><x:si><x:t>twice</x:t></x:si>",
    "xl/worksheets/sheet2.xml": "<c><v>1</v></c>",
  });
  expect(await read("numbers", workbook, SHEET)).toBe("shared\ntwice\ninline");

  const slides = ["slide10", "slide2", "slide1"].map((name) => [
    `ppt/slides/${name}.xml`,
    `<a:p><a:t>sl</a:t><a:t>${name.slice(2)}</a:t></a:p>`,
  ]);
  expect(await read("a.pptx", await zipOf(Object.fromEntries(slides)))).toBe("slide10\nslide2\nslide1");

  // Attached to a mail without its ending.
  const pdf = { buffer: tinyPdf([textAt(9, 9, "Hello")]), fileName: "invoice" };
  expect(await readFileText(pdf)).toEqual({ hasText: true, text: "Hello", length: 5 });
  expect(await readFileText({ ...pdf, offset: 1, mostBytes: 3 })).toMatchObject({ text: "ell", length: 5 });
});

it.each([
  ["as programs write it today", Buffer.from("\uFEFFEmpfänger;Müller")],
  ["as Windows wrote it", Buffer.from("Empfänger;Müller", "latin1")],
  ["in two bytes for each letter", Buffer.from("\uFEFFEmpfänger;Müller", "utf16le")],
])("reads a text %s", async (_, content) => {
  expect(await read("bank.csv", content, "text/csv")).toBe("Empfänger;Müller");
  expect(await read("bank.export", content)).toBe("Empfänger;Müller");
});

it("says why there is nothing to read", async () => {
  const empty = await zipOf({ "other.xml": "<t>no</t>" });
  expect(await read("A.docx", empty)).toBe("[No document.xml found in A.docx]");
  const workbook = await zipOf({
    "_rels/.rels": '<a><Relationship Id="r1" Type="x/officeDocument" Target="xl/workbook.xml"/></a>',
    "xl/workbook.xml": "<workbook/>",
  });
  expect(await read("A.docx", workbook)).toBe("[No document.xml found in A.docx]");
  expect(await read("A.xlsx", empty)).toBe("[No extractable text found in A.xlsx]");
  expect(await read("A.pptx", empty)).toBe("[No slides found in A.pptx]");
  expect(await read("Report.PDF", tinyPdf([""]))).toBe("[No text extracted from Report.PDF]");
  expect(await read("Report.PDF", "?")).toMatch(/^\[Failed to extract PDF text from Report.PDF: \w+: .+\]$/);
  expect(await read("A.docx", "?")).toMatch(/^\[Failed to extract DOCX text from A.docx: Error: .+\]$/);
  const unknown = await read("notes.txt", "text", "application/octet-stream");
  expect(unknown).toBe("[Unsupported file type: application/octet-stream]");
  expect(await read("a.bin", "\0")).toBe("[Unsupported file type: a.bin]");
});

it("refuses small documents that would fill the memory", async () => {
  const refusal = "The document unpacks to more than 128 MiB]";
  const docx = await zipOf({ "word/document.xml": "<w:t>Hello</w:t>" });
  // What the archive's directory says of the entry's size.
  docx.writeUInt32LE(MAX_UNPACKED_BYTES + 1, docx.indexOf("PK\x01\x02") + 24);
  expect(await read("a.docx", docx)).toContain(refusal);

  // Packed once and repeated without its two bytes of beginning.
  const piece = deflateSync(Buffer.alloc(MAX_UNPACKED_BYTES / 128), { finishFlush: constants.Z_FULL_FLUSH });
  const endless = [piece, ...Array<Buffer>(128).fill(piece.subarray(2))];
  const stream = Buffer.from("1 0 obj << /Filter /FlateDecode >> stream\n");
  expect(await read("a.pdf", Buffer.concat([stream, ...endless]))).toContain(refusal);
});
