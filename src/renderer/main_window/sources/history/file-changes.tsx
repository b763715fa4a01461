/*
 * Lists the files that came and went with one event, in two groups that can be unfolded. The
 * counts decide what is shown: no section when both are zero, and no group for a count of zero.
 * The lists of names may be shorter than the counts, and the rest is then given as a number.
 */
import { useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import type { FileChanges } from "../../../../main/services/datastore/review/review-records.ts";
import { ask } from "../../bridge/ask.ts";
import { countOf, formatCount } from "../../formats/numbers.ts";
import { Section } from "../../primitives/section.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

/** The pictures and other files that came and went with an event. Nothing when there were none. */
export function ChangedFiles({
  datastore,
  eventSequence,
}: {
  datastore: UiDatastore;
  eventSequence: number;
}) {
  const { id: vaultId } = useVault();
  const datastoreGuid = datastore.guid;
  // The key begins like that of the text changes of the same event, and "files" stands where those
  // have their filter, so the two don't share a cache entry.
  const { data } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "changes", datastoreGuid, eventSequence, "files"],
    queryFn: () => ask(DatastoreIpcChannel.GET_FILE_CHANGES, { vaultId, datastoreGuid, eventSequence }),
  });
  // While it loads or when it fails there is no data, and then nothing is shown either, not even
  // an error.
  if (!data || data.arrived.count + data.gone.count === 0) return null;
  return (
    <Section title="Files">
      <div className="flex flex-col gap-2">
        <Files title={`${countOf(data.arrived.count, "file")} came`} {...data.arrived} />
        <Files title={`${countOf(data.gone.count, "file")} no longer in the source`} {...data.gone} />
      </div>
    </Section>
  );
}

/**
 * The count and the files come from spreading one side of the answer; the title is put together by
 * the caller.
 */
function Files({ title, count, files }: FileChanges["arrived"] & { title: string }) {
  if (count === 0) return null;
  // The last line covers what the list leaves out: with a count of 120 and 100 files listed it
  // says "and 20 more".
  return (
    <details className="rounded-lg border border-border-subtle px-3.5 py-2">
      <summary className="cursor-default rounded">{title}</summary>
      <ul className="mt-2 flex flex-col gap-1 text-text-secondary">
        {files.map(({ name, sizeBytes }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two files may have the same name, and the list never changes
          <li key={index} className="flex justify-between gap-4">
            <span dir="auto" className="min-w-0 truncate">
              {name}
            </span>
            <span className="shrink-0 text-text-tertiary tabular-nums">{formatBytes(sizeBytes)}</span>
          </li>
        ))}
      </ul>
      {count > files.length && (
        <p className="mt-1 text-text-tertiary">and {formatCount(count - files.length)} more</p>
      )}
    </details>
  );
}
