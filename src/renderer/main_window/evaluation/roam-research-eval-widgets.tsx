/*
 * Describes a Roam Research import to SourceReport, with pages as the entries; blocks appear only
 * as a fact, a flaw and a part of the growth.
 */
import { SourceReport } from "./source-report.tsx";

/** A graph of Roam Research. */
export default function RoamResearchEvalWidgets() {
  // `arrived` is a number directly in `contentProfile` here, not one of the counts by entity type.
  // It has to count the same thing as `total`, or the comparison means nothing.
  return (
    <SourceReport
      total="totalPages"
      arrived="tempDbStageRoots"
      flaws={[["dataQuality.orphanBlockCount", "block belongs to no page", "blocks belong to no page"]]}
      span={["temporal.earliestCreated", "temporal.latestEdited"]}
      growth={["Pages and blocks", "temporal.createdByMonth"]}
      facts={[
        ["Blocks", "totalBlocks"],
        ["Words", "contentStructure.totalWordCount"],
        ["Daily notes", "pageStructure.dailyNoteCount"],
        ["Links to pages", "graphTopology.pageRefCount"],
        ["Links to blocks", "graphTopology.blockRefCount"],
        ["Pictures", "contentFeatures.imageCount"],
        ["Open tasks", "contentFeatures.todoCount"],
        ["Empty pages", "pageStructure.emptyPageCount"],
        ["Entries without a date", "dataQuality.missingCreateTimeCount"],
      ]}
      rankings={[["Namespaces", "pageStructure.namespacePrefixes"]]}
    />
  );
}
