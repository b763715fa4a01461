/*
 * Describes a Word import to SourceReport, which compares the documents counted with the Document
 * blocks that came of them.
 */
import { SourceReport } from "./source-report.tsx";

/** Documents of Word. */
export default function WordEvalWidgets() {
  // The parse errors serve twice: as `unread` they are added to the total, so 10 documents and 2
  // errors make 12 found, and as a flaw they are told in words.
  return (
    <SourceReport
      total="totalDocuments"
      unread="dataQuality.parseErrorCount"
      arrived="blocksByEntityType.Document"
      flaws={[
        ["dataQuality.parseErrorCount", "document could not be read", "documents could not be read"],
        [
          "dataQuality.wordCountMismatchCount",
          "document may lack a part of its text",
          "documents may lack a part of their text",
        ],
      ]}
      span={["temporal.earliestCreated", "temporal.latestModified"]}
      growth={["Documents", "temporal.documentsByMonth"]}
      facts={[
        ["Words", "documentStructure.totalWordCount"],
        ["Headings", "documentStructure.totalHeadings"],
        ["Tables", "totalTables"],
        ["Pictures and other media", "media.totalMediaFiles"],
        ["Links", "hyperlinks.totalHyperlinks"],
        ["Empty documents", "dataQuality.emptyDocumentCount"],
      ]}
    />
  );
}
