import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ServiceDataset } from "../../../../shared/datasources/datasource-descriptor.ts";
import type { Importer } from "./importers.ts";

/** What a source was fetched as. Nothing when it came from a file, or its service has only one thing to offer. */
export function datasetOf({ metadata }: UiDatastore): string | undefined {
  const dataset = metadata?.readwiseDataset;
  return typeof dataset === "string" ? dataset : undefined;
}

/** The sources that an import can bring up to date. Each way of getting records has its own names for them. */
export function findUpdatable(
  importer: Importer,
  datastores: readonly UiDatastore[],
  dataset?: ServiceDataset,
): readonly UiDatastore[] {
  return datastores.filter(
    (datastore) =>
      datastore.datasourceName === importer.id &&
      datastore.status !== "deleting" &&
      (!importer.datasets || datasetOf(datastore) === dataset?.id),
  );
}
