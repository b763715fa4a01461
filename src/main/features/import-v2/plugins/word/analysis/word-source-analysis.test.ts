/*
 * Builds small Word files in temporary folders, sends them through the parser and the analyzer,
 * and compares the resulting counts. The first test also merges three such analyses, so its
 * expected sums depend on the bodies, dates and word counts given to each document. The other two
 * tests settle borderline cases: what counts as a heading, a list item, a link or a picture.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { parseWordDocument } from "../model/build-word-ast.ts";
import { convertWordAstToParsedDocx } from "../model/parsed-docx.ts";
import {
  item,
  PIXEL,
  paragraph,
  picture,
  relationships,
  run,
  table,
  writeDocx,
} from "../testing/write-docx.ts";
import { analyzeWordDocument } from "./analyze-word-document.ts";
import { createAnalyzerXmlResult } from "./analyzer-parts.ts";
import { mergeWordAnalyses } from "./merge-word-analyses.ts";

/**
 * Without options the document has an empty creation date and states zero words.
 */
async function analyze(body: string, { created = "", words = 0 } = {}) {
  // The relationships and the four pictures are in the file whatever the body uses, so
  // totalMediaFiles is 4 even where the text shows fewer.
  const path = await writeDocx(join(tempFolder(), "a.docx"), body, {
    "docProps/core.xml": `<core><created>${created}</created></core>`,
    "docProps/app.xml": `<app><Application>Word</Application><Words>${words}</Words></app>`,
    "word/_rels/document.xml.rels": relationships({
      r1: ["hyperlink", "https://a.example/x"],
      r2: ["image", "media/a.gif"],
      r3: ["image", "media/old.gif"],
      r4: ["image", "media/icon.gif"],
      r5: ["oleObject", "embeddings/a.bin"],
      r6: ["image", "media/logo.gif"],
    }),
    ...Object.fromEntries(["a", "old", "icon", "logo"].map((name) => [`word/media/${name}.gif`, PIXEL])),
  });
  const { wordPackage, ast } = await parseWordDocument(path);
  const parts = createAnalyzerXmlResult(wordPackage);
  // The size is a fixed 10 bytes, from which the merged sizes follow: 10 three times, 30 in total,
  // 10 at most.
  return analyzeWordDocument(convertWordAstToParsedDocx(ast), parts, { fileSizeBytes: 10 });
}

it("counts what documents hold, and adds it up", async () => {
  // Font sizes are stored in half points, so 21 is counted as 10.5. The two runs share one link
  // target, hence two hyperlinks but one URL.
  const link = `<w:hyperlink r:id="r1">${run("a")}${run("b", '<w:sz w:val="21"/>')}</w:hyperlink>`;
  // With "ab" as one word, the text holds ab, one, two and x, which are the 4 words stated below.
  const letter = await analyze(paragraph(link) + item("one", 10) + item("two", 2, 1) + table(["x", ""]), {
    created: "2024-01-01T00:00:00Z",
    words: 4,
  });
  expect(letter).toMatchObject({
    hyperlinks: { totalHyperlinks: 2, distinctUrlCount: 1, distinctDomains: ["a.example"] },
    lists: { listIdValues: ["10", "2"], itemsByLevel: { 0: 1, 1: 1 }, maxNestingDepth: 1 },
    tables: { totalCells: 2, emptyCells: 1, perTableColumnCounts: [2] },
    formatting: { fontSizeDistribution: { 10.5: 1 } },
    dataQuality: { wordCountMismatchCount: 0, emptyMetadataCount: 0, creatorApplication: "Word" },
  });
  // One word of text against 5 stated ones gives the single mismatch of the merge.
  const late = await analyze(item("one", 2), { created: "2024-01-11T12:00:00Z", words: 5 });
  // An empty body and date add a paragraph count of 0 and one missing creation date, and leave the
  // day span alone.
  const undated = await analyze("");
  expect(mergeWordAnalyses([letter, late, undated])).toMatchObject({
    version: 1,
    totalDocuments: 3,
    totalParagraphs: 4,
    export: { perFileSizeBytes: [10, 10, 10], maxFileSizeBytes: 10, totalFileSizeBytes: 30 },
    temporal: { dateSpanDays: 11, documentsByYear: { 2024: 2 }, missingCreatedCount: 1 },
    documentStructure: { paragraphCountStats: { max: 3 }, perDocumentParagraphCounts: [3, 1, 0] },
    lists: { distinctListIds: 3, listIdValues: ["10", "2", "2"] },
    hyperlinks: { distinctDomains: ["a.example"] },
    dataQuality: { wordCountMismatchCount: 1, appXmlWordCount: 9 },
  });
});

it("takes for headings and links what the importer takes for them", async () => {
  // Outline levels start at 0, so 1 means heading-2. The numbering does not make the heading a
  // list item: only the last paragraph is counted as one.
  const clause = '<w:outlineLvl w:val="1"/><w:numPr><w:numId w:val="1"/></w:numPr>';
  const analysis = await analyze(paragraph("Rent", clause) + paragraph(picture("r2", "r1")) + item("one", 1));
  expect(analysis).toMatchObject({
    documentStructure: { headingsByLevel: { "heading-2": 1 }, documentsWithHyperlinks: 1 },
    lists: { totalListItems: 1 },
    hyperlinks: { runsWithUrls: 1 },
  });
});

it("tells the pictures of a text from other files", async () => {
  // A picture in w:pict counts as an older one; the same element in w:object is the face of an
  // embedded object and counts as neither kind of picture.
  const old = '<w:r><w:pict><v:imagedata r:id="r3"/></w:pict></w:r>';
  const object = '<w:r><w:object><v:imagedata r:id="r4"/></w:object></w:r>';
  // The file of r2 is shown twice and counted once. The logo is in the package but not in the
  // text, so it raises totalMediaFiles alone.
  const { media } = await analyze(paragraph(`${picture("r2")}${picture("r2")}${old}${object}`));
  expect(media).toMatchObject({
    totalMediaFiles: 4,
    pictureCount: 1,
    olderPictureCount: 1,
    embeddedObjectCount: 1,
  });
});
