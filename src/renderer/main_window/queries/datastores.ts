import { queryOptions, type UseQueryResult, useQuery } from "@tanstack/react-query";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { compareNames } from "../formats/compare-names.ts";
import { QueryFamily } from "./query-family.ts";
import { queryRows, type RowQuery } from "./query-rows.ts";
import { useVault } from "./vault-context.ts";

const MOST_DATASTORES = 1000;

/** What the datastores say that hold the documents of projects: for people these are no sources. */
export const PROJECT_DOMAIN = "project";

/** All sources of the vault by name, whatever their state. */
export const useDatastores = () => useList(selectAll);

/** Without those that are being deleted: nothing in them can be found or read any more. */
export const useReadableDatastores = () => useList(selectReadable);

const selectAll = (datastores: readonly UiDatastore[]) => datastores;
const selectReadable = (datastores: readonly UiDatastore[]) =>
  datastores.filter(({ status }) => status !== "deleting");

function useList(select: typeof selectAll): UseQueryResult<readonly UiDatastore[]> {
  return useQuery({ ...datastoresOf(useVault().id), select });
}

export function datastoresOf(database: string) {
  const request: RowQuery<"datastores"> = {
    database,
    entity: "datastores",
    filters: [],
    sorts: [{ field: "name", direction: "asc" }],
    pagination: { limit: MOST_DATASTORES, offset: 0 },
  };
  return queryOptions({
    queryKey: [QueryFamily.CONTENT, database, "datastores"],
    queryFn: async (): Promise<readonly UiDatastore[]> => {
      const { data } = await queryRows(request);
      return data
        .filter(({ sourceDomain }) => sourceDomain !== PROJECT_DOMAIN)
        .toSorted((one, other) => compareNames(one.name, other.name));
    },
  });
}
