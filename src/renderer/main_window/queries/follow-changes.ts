import type { QueryClient } from "@tanstack/react-query";
import { DataGridRendererChannel } from "../../../../shared/channels/data-grid.ts";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import {
  SettingsLegacyRendererChannel,
  type TokenMetadata,
} from "../../../../shared/channels/settings-legacy.ts";
import { VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import { bridge } from "../bridge/bridge.ts";
import { QueryFamily } from "./query-family.ts";

/** Imports and deletions change blocks many times a second. */
const GATHERED_MS = 400;

const VAULT_CONTENT_CHANGES: readonly string[] = [
  DataGridRendererChannel.INVALIDATE,
  ImportRunEventType.IMPORT_COMPLETED,
  ImportRunEventType.IMPORT_FAILED,
  ImportRunEventType.IMPORT_CANCELLED,
  ImportRunEventType.UPDATE_COMPLETED,
  ImportRunEventType.UPDATE_FAILED,
  DatastoreEventType.DATASTORE_CREATED,
  DatastoreEventType.DATASTORE_UPDATED,
  DatastoreEventType.AI_ACCESS_UPDATED,
  DatastoreEventType.DATASOURCE_AI_ACCESS_UPDATED,
  DatastoreEventType.DELETE_COMPLETED,
  DatastoreEventType.DELETE_FAILED,
  DatastoreEventType.BULK_DELETE_COMPLETED,
  DatastoreEventType.RENAME_COMPLETED,
];

/** Has what is shown fetched again when the main part says that it has changed. */
export function followChanges(queries: QueryClient): void {
  const stale = new Set<string>();
  const refetch = () => {
    for (const family of stale) void queries.invalidateQueries({ queryKey: [family] });
    stale.clear();
  };
  const spoil = (family: string) => {
    if (stale.size === 0) setTimeout(refetch, GATHERED_MS);
    stale.add(family);
  };
  for (const channel of VAULT_CONTENT_CHANGES) bridge.on(channel, () => spoil(QueryFamily.CONTENT));
  bridge.on(VaultRendererChannel.VAULT_UPDATES, () => spoil(QueryFamily.VAULTS));
  bridge.on(SettingsLegacyRendererChannel.SETTINGS_UPDATED, () => spoil(QueryFamily.ACCOUNT));
  bridge.on<readonly TokenMetadata[]>(SettingsLegacyRendererChannel.TOKEN_CACHE_UPDATED, (tokens) => {
    for (const token of tokens) {
      queries.setQueryData([QueryFamily.TOKENS, token.service], token.deleted ? null : token);
    }
  });
}
