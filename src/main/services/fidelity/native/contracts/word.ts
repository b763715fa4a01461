import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { takeAnalysisWith } from "./find-source.ts";
import { warnOf } from "./warn-of.ts";

const DOCUMENTS = firstOf("totalDocuments", "export.fileCount");
const PARAGRAPHS = firstOf("totalParagraphs", "documentStructure.perDocumentParagraphCounts");
const TABLES = firstOf("totalTables", "tables.totalTables");

export const WORD_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("word"),
  displayName: "Word",
  summary: "Compares Word files with the documents in the vault.",
  sourceInventoryUnavailableCode: "WORD_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Word evaluator needs source counts for documents, paragraphs, headings, lists, tables, images, and links.",
  findSource: takeAnalysisWith(
    [...DOCUMENTS.sourcePaths, ...PARAGRAPHS.sourcePaths, ...TABLES.sourcePaths],
    ["documentStructure", "lists", "media", "hyperlinks"],
  ),
  categories: [
    category("documents", "Documents", "files", DOCUMENTS, "documents"),
    category("paragraphs", "Paragraphs", "paragraphs outside of tables", PARAGRAPHS, "paragraphs"),
    category(
      "headings",
      "Headings",
      "paragraphs with a heading's style",
      firstOf("documentStructure.totalHeadings"),
      "headings",
    ),
    category(
      "listItems",
      "List Items",
      "numbered and bulleted paragraphs",
      firstOf("lists.totalListItems"),
      "listItems",
    ),
    category("tables", "Tables", "tables", TABLES, "tables"),
    category(
      "images",
      "Images",
      "pictures of the text",
      // The files also hold those of headers and footers, and icons of embedded objects.
      firstOf("media.pictureCount", "media.imageRelationshipCount", "media.totalMediaFiles"),
      "resourceLike",
    ),
    category(
      "links",
      "Links",
      "hyperlinks",
      // A document also holds the addresses of links that were deleted.
      firstOf("hyperlinks.linkCount", "hyperlinks.totalHyperlinks"),
      "links",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return [
      ...warnOf("WORD_PARSE_ERRORS", "Word source analysis reported parse errors.", {
        parseErrors: count("dataQuality.parseErrorCount"),
      }),
      ...warnOf(
        "WORD_OLDER_PICTURES_NOT_IMPORTED",
        "Pictures in the form of old versions of Word are not imported.",
        { olderPictures: count("media.olderPictureCount") },
      ),
      ...warnOf(
        "WORD_OBJECTS_NOT_IMPORTED",
        "Objects in Word documents, such as spreadsheets, charts and diagrams, are not imported.",
        { embeddedObjects: count("media.embeddedObjectCount") },
      ),
    ];
  },
});
