import { Facts } from "../evaluation/facts.tsx";
import { ImportEvaluation } from "../evaluation/import-evaluation.tsx";
import { countOf } from "../formats/numbers.ts";
import { formatDuration } from "../formats/times.ts";
import { FolderPath } from "../vaults/folder-path.tsx";
import { useImportRun } from "./use-import-run.ts";

export interface ImportDetailsProps {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly importId: string;
  readonly datasourceName: string;
}

/** What a finished import brought. */
export default function ImportDetails(details: ImportDetailsProps) {
  const { run } = useImportRun(details.importId);
  if (!run?.outcome) return null;
  const { source, outcome, operation } = run;
  const { added, changed, removed, files, durationMs } = outcome;
  const blocks = (count: number | undefined) => count !== undefined && countOf(count, "block");
  const facts = [
    ["Added", blocks(added)],
    ["Changed", operation !== "import" && blocks(changed)],
    ["Removed", operation !== "import" && blocks(removed)],
    ["Pictures and other files", files !== undefined && countOf(files, "file")],
    ["Took", durationMs !== undefined && formatDuration(durationMs)],
    ["Read from", source && <FolderPath path={source} />],
  ] as const;
  return (
    <ImportEvaluation {...details}>
      <Facts facts={facts} />
    </ImportEvaluation>
  );
}
