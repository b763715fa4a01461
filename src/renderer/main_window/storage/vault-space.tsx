/*
 * Measures the whole vault and shows the result in the settings: a skeleton while it is pending, a
 * problem with a retry if it fails, otherwise the parts and the offers. Sizes that are kept for
 * each source are added up here, while those of the databases and vectors come ready for the
 * vault. The offers get both the sources and the vault, so they cover all kinds.
 */
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useVault } from "../queries/vault-context.ts";
import { SettingGroup } from "../settings/setting-list.tsx";
import { SpaceOffers } from "./space-offers.tsx";
import { SpaceParts } from "./space-parts.tsx";
import { sumBytes, useStorageUse } from "./storage-use.ts";

/** What the open vault takes on the disk, what of it could be freed, and which sources are the largest. */
export function VaultSpace() {
  const { name } = useVault();
  const { data, isPending, isError, error, refetch } = useStorageUse();
  // Empty until there is data, which lets the sums below be written without checks; they are only
  // called once data is there.
  const sources = data?.datastores ?? [];
  // Adds up one field over all sources, picked by the function: archives of 200 and 300 bytes give
  // 500, and no sources give 0.
  const sum = (read: (source: (typeof sources)[number]) => number) =>
    sources.reduce((total, source) => total + read(source), 0);
  return (
    <SettingGroup title="Space on the disk">
      {isPending && <Skeleton className="h-28" />}
      {isError && <Problem what="The space could not be measured." error={error} onRetry={refetch} />}
      {data && (
        <SpaceParts
          title={(total) => `${name} takes ${formatBytes(total)}.`}
          bytesOf={{
            texts: data.databaseBytes,
            vectors: data.vectorBytes,
            attachments: sum(({ attachmentBytes }) => attachmentBytes),
            archives: sum(({ archiveBytes }) => archiveBytes),
            history: sum(({ historyBytes }) => historyBytes),
            replaced: sumBytes(data.replacedDatabases),
            deleted: sumBytes(data.deletedDatastores),
          }}
        />
      )}
      {data && <SpaceOffers sources={sources} vault={data} />}
      {data && data.failedCount > 0 && (
        <p className="text-text-tertiary">
          Some sources could not be measured. Their folders may be missing.
        </p>
      )}
    </SettingGroup>
  );
}
