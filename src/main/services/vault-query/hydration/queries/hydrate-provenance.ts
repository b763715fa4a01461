import { parseRecord } from "../../../../../../shared/values.ts";
import type { ResearchHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { toWholeBlock } from "../../../block-navigation/queries/query-block-content.ts";
import {
  fetchVisibleBlocks,
  type VisibleBlocksRequest,
} from "../../../reading-scope/fetch-visible-blocks.ts";
import { toIsoText } from "../../to-research-hit.ts";
import { type HydrationAnswer, toHydrationHit } from "./hydration-hit.ts";

interface ProvenanceHit extends ResearchHit {
  readonly datasourceId: number;
  readonly datasourceName: string;
  readonly sourceDomain: string | null;
  readonly sourceUri: string | null;
  readonly importedAt: string;
  readonly importMetadata?: Readonly<Record<string, unknown>>;
}

interface Import {
  readonly datastore: number;
  readonly importedAt: number;
  readonly metadata: string | null;
  readonly sourceMetadata: string | null;
}

const IMPORTS = `
  SELECT datastore._id AS datastore, datastore.ctime AS importedAt, datastore.metadata,
    datasource.metadata AS sourceMetadata
  FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datastore._id IN (SELECT value FROM json_each(?))`;

export function hydrateProvenance(
  db: QueryConnection,
  request: VisibleBlocksRequest,
): HydrationAnswer<ProvenanceHit> {
  const found = fetchVisibleBlocks(db, request);
  const datastores = new Set(found.map(({ datastore }) => datastore._id));
  const imports = db.all<Import>(IMPORTS, JSON.stringify([...datastores]));
  const details = new Map(imports.map((one) => [one.datastore, describeImport(one)]));
  const hits = found.map((block) => ({
    ...toHydrationHit(toWholeBlock(block)),
    datasourceId: block.datasource._id,
    datasourceName: block.datasource.name,
    sourceDomain: block.datastore.source_domain,
    sourceUri: block.datastore.source_uri,
    ...details.get(block.datastore._id)!,
  }));
  return { hits };
}

function describeImport({ importedAt, metadata, sourceMetadata }: Import) {
  const ofSource = parseRecord(sourceMetadata);
  const ofDatastore = parseRecord(metadata);
  return {
    importedAt: toIsoText(importedAt),
    ...((ofSource || ofDatastore) && { importMetadata: { ...ofSource, ...ofDatastore } }),
  };
}
