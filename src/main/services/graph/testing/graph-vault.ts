import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createGraphSchema } from "../../../database/vault/schema/graph-schema.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { IdentityResolver } from "../identity/identity-resolver.ts";
import { readVaultSalt } from "../identity/vault-salt.ts";
import { GraphProjectionExecutor } from "../projection/graph-projection-executor.ts";
import type { GraphProjectionKind } from "../projection/graph-projection-payload.ts";
import { MetadataProjector } from "../projection/metadata-projector.ts";
import { CanonicalizationSuggestionWriter } from "../writers/canonicalization-suggestion-writer.ts";

export type Entity = {
  readonly type: string;
  readonly subtype?: string;
  readonly properties?: Readonly<Record<string, unknown>>;
};

/** A vault with one datastore, and its graph. */
export function graphVault(datasourceName = "notes") {
  const vault = tempVault();
  createGraphSchema(vault);
  const datasource = addRow(vault, "datasource", { name: datasourceName });
  const datastore = addRow(vault, "datastore", { guid: "datastore-1", datasource });
  const getDb = () => vault;
  const suggestionStore = new CanonicalizationSuggestionWriter(getDb);
  const resolver = new IdentityResolver({ getDb, vaultSalt: readVaultSalt(vault)!, suggestionStore });
  const executor = new GraphProjectionExecutor(vault, new MetadataProjector(), resolver);
  return {
    vault,
    resolver,
    addBlock: (source_uid: string, metadata: object): number =>
      addRow(vault, "block", { source_uid, datastore, metadata: JSON.stringify(metadata) }),
    changeBlock(sourceUid: string, metadata: object): void {
      vault.run("UPDATE block SET metadata = ? WHERE source_uid = ?", JSON.stringify(metadata), sourceUid);
    },
    deleteBlock: (sourceUid: string) => vault.run("DELETE FROM block WHERE source_uid = ?", sourceUid),
    project: (
      kind: GraphProjectionKind,
      sourceUids: readonly string[] = [],
      formerNames: Readonly<Record<string, string>> = {},
    ) =>
      executor.execute({
        kind,
        sourceUids: [...sourceUids],
        formerNames,
        importId: "import-1",
        vaultId: "vault-1a",
        datastoreGuid: "datastore-1",
        datasourceName,
      }),
    relations: () => listRelations(vault),
  };
}

/** What the graph holds to be true, each relation with the block that says so. */
export function listRelations(vault: QueryConnection): string[] {
  return vault
    .all<{ text: string }>(
      `SELECT subject.entity_kind || ' ' || subject.canonical_label || ' ' || relation_kind || ' '
          || object.entity_kind || ' ' || object.canonical_label || ' (' || block.source_uid || ')' AS text
        FROM relation_assertion AS assertion
          JOIN canonical_entity AS subject ON subject.id = subject_entity_id
          JOIN canonical_entity AS object ON object.id = object_entity_id
          JOIN assertion_evidence AS evidence ON evidence.assertion_id = assertion.id
          JOIN block ON block._id = evidence.block_id
        WHERE assertion.status = 'active' ORDER BY text`,
    )
    .map(({ text }) => text);
}
