/*
 * Lays out the report on a CSV import by pairing paths into the evaluation with labels, where
 * flaws bring one wording for a single row and another for several.
 */
import { SourceReport } from "./source-report.tsx";

/** A table in a CSV file. */
export default function CsvEvalWidgets() {
  return (
    <SourceReport
      total="totalRows"
      flaws={[
        [
          "dataQuality.inconsistentColumnCountRows",
          "row has too many or too few columns",
          "rows have too many or too few columns",
        ],
        ["dataQuality.invalidMetadataJsonCount", "row has damaged details", "rows have damaged details"],
      ]}
      facts={[
        ["Columns", "export.columnCount"],
        ["Rows below others", "contentStructure.childRowCount"],
      ]}
    />
  );
}
