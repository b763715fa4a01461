import { Facts } from "../evaluation/facts.tsx";
import { ImportEvaluation } from "../evaluation/import-evaluation.tsx";
import { countOf, formatCount } from "../formats/numbers.ts";
import { formatDuration } from "../formats/times.ts";
import { FolderPath } from "../vaults/folder-path.tsx";
import { describeKept, describeOutcome, findCaveat } from "./describe-end.ts";
import { useEarlierImport } from "./earlier-imports.ts";
import { isWholePath } from "./recognise-export.ts";
import { useImportRun } from "./use-import-run.ts";

const MOST_NAMED = 50;

interface ImportDetailsProps {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly importId: string;
}

/** What a finished import brought. */
export default function ImportDetails(details: ImportDetailsProps) {
  const { run } = useImportRun(details.importId);
  // The vault knows more of it than the window has heard.
  const { warnings } = useEarlierImport(details.importId).data?.outcome ?? {};
  if (!run) return null;
  const { source, outcome, operation, isRereading } = run;
  const { entries, files, durationMs } = outcome ?? {};
  const kept = describeKept(run, MOST_NAMED);
  const caveat = findCaveat(run);
  // An export that was packed is read from a folder of its own, which is gone.
  const isElsewhere = operation !== "reparse" && !isRereading && source !== undefined && isWholePath(source);
  const facts = [
    ["Added", entries && entries.added > 0 && formatCount(entries.added)],
    ["Changed", entries && entries.changed > 0 && formatCount(entries.changed)],
    ["Removed", entries && entries.removed > 0 && formatCount(entries.removed)],
    ["Pictures and other files", files && countOf(files, "file")],
    ["Took", durationMs !== undefined && formatDuration(durationMs)],
    ["Read from", isElsewhere && <FolderPath path={source} />],
  ] as const;
  return (
    <ImportEvaluation {...details} summary={describeOutcome(run)} warnings={warnings}>
      {caveat && <p className="mb-3 max-w-prose">{caveat}</p>}
      {kept && <p className="mb-3 max-w-prose break-words">{kept}.</p>}
      <Facts facts={facts} />
    </ImportEvaluation>
  );
}
