import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** The names of a vault's datastores and datasources, by their ids. */
export interface NameLookupContext {
  readonly datastoreNames: Readonly<Record<number, string>>;
  /** The datasource of each datastore. */
  readonly datasourceIds: Readonly<Record<number, number>>;
  readonly datasourceNames: Readonly<Record<number, string>>;
}

interface NamedRow {
  readonly _id: number;
  readonly name: string;
}

type DatastoreRow = NamedRow & { readonly datasource: number };

export function loadNameLookupContext(db: QueryConnection): NameLookupContext {
  return buildNameLookupContext(
    db.all<DatastoreRow>("SELECT _id, name, datasource FROM datastore"),
    db.all<NamedRow>("SELECT _id, name FROM datasource"),
  );
}

export function buildNameLookupContext(
  datastores: readonly DatastoreRow[],
  datasources: readonly NamedRow[],
): NameLookupContext {
  return {
    datastoreNames: Object.fromEntries(datastores.map(({ _id, name }) => [_id, name])),
    datasourceIds: Object.fromEntries(datastores.map(({ _id, datasource }) => [_id, datasource])),
    datasourceNames: Object.fromEntries(datasources.map(({ _id, name }) => [_id, name])),
  };
}
