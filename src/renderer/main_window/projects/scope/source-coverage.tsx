/*
 * Shows one source as a row of what a project covers, with its size and a few titles as examples.
 * The size comes from the entry counts, the titles from a small query of its own. A source that
 * the user keeps from the assistant is still listed, but it says so in place of both and links
 * elsewhere.
 */
import { useQuery } from "@tanstack/react-query";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import { useVault } from "../../queries/vault-context.ts";
import { placeOfAbout, placeOfDatastore } from "../../reading/place-of-block.ts";
import { DatastoreIcon } from "../../sources/datastore-icon.tsx";
import { describeEntries } from "../../sources/describe-entries.ts";
import { useEntryCounts } from "../../sources/entry-counts.ts";
import { CoverageRow } from "./coverage-row.tsx";
import { listExamples } from "./list-examples.ts";

/**
 * Serves as the limit of the query, so no more rows are read than are shown.
 */
const EXAMPLES = 3;

interface SourceCoverageProps {
  readonly source: UiDatastore;
  /** It was chosen, but the user keeps it from every assistant. */
  readonly isKeptOut?: boolean;
}

export function SourceCoverage({ source, isKeptOut = false }: SourceCoverageProps) {
  const { _id, name } = source;
  const count = useEntryCounts()?.get(_id);
  // A hook can't be called conditionally, so the query is switched off by a flag. Titles cached
  // earlier may still come back then, which is why the row asks for `isKeptOut` before it looks at
  // them.
  const titles = useLatestTitles(_id, !isKeptOut);
  return (
    <CoverageRow
      icon={<DatastoreIcon datastore={source} className="text-text-tertiary" />}
      href={isKeptOut ? placeOfAbout(_id) : placeOfDatastore(_id)}
      name={name}
      count={isKeptOut ? "Left out" : count?.all ? describeEntries(source, count) : "Empty"}
      examples={
        isKeptOut
          ? "You keep this source from the assistant."
          : titles && titles.length > 0 && listExamples(titles)
      }
    />
  );
}

/** Of what was written last. */
function useLatestTitles(datastoreId: number, isEnabled: boolean): readonly string[] | undefined {
  const { id: database } = useVault();
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    filters: [
      { field: "datastoreId", operator: "eq", value: datastoreId },
      { field: "isEntry", operator: "eq", value: true },
    ],
    sorts: [{ field: "editedTime", direction: "desc" }],
    pagination: { limit: EXAMPLES, offset: 0 },
  };
  // The key begins with the family and the vault's id, so two vaults never share titles, and a
  // change of blocks, which makes all content stale, reaches this query too.
  return useQuery({
    queryKey: [QueryFamily.CONTENT, database, "latest-titles", datastoreId],
    queryFn: async () => (await queryRows(request)).data.map(titleOf),
    enabled: isEnabled,
  }).data;
}
