/*
 * Describes a PDF import to SourceReport, which compares the number of selected files with the
 * Document blocks.
 */
import { SourceReport } from "./source-report.tsx";

/** PDF documents. */
export default function PdfEvalWidgets() {
  return (
    <SourceReport
      total="selectedPdfCount"
      arrived="blocksByEntityType.Document"
      facts={[
        ["Pages", "totalPages"],
        ["Pages without text", "emptyPages"],
        ["Words", "wordCount"],
      ]}
    />
  );
}
