/*
 * Turns the events that the main part pushes into stale queries. Most of them only leave a note in
 * `stale`, of a family and perhaps a matter; the first note starts a timer, and when it ends all
 * notes are applied at once. Tokens go another way: their message brings the new values, which are
 * written straight into the cache.
 */
import type { QueryClient, QueryKey } from "@tanstack/react-query";
import { AppGlobalEvent } from "../../../../shared/channels/app-global.ts";
import { DataGridRendererChannel } from "../../../../shared/channels/data-grid.ts";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import {
  SettingsLegacyRendererChannel,
  type TokenMetadata,
} from "../../../../shared/channels/settings-legacy.ts";
import { VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import type { CacheInvalidation } from "../../../../shared/data-grid/data-grid-requests.ts";
import { bridge } from "../bridge/bridge.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { QueryFamily } from "./query-family.ts";
import { belongsTo, listStaleMatters } from "./stale-matters.ts";

/** Imports and deletions change blocks many times a second. */
const GATHERED_MS = 400;

/**
 * These events name no matter, so each one makes everything read out of a vault stale.
 */
const VAULT_CONTENT_CHANGES: readonly string[] = [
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

/** Has what is shown fetched again when the main part says that it has changed, until that closes. */
export function followChanges(queries: QueryClient): void {
  // Keyed by family and matter, so a hundred events about the same matter leave one entry.
  const stale = new Map<string, (query: { readonly queryKey: QueryKey }) => boolean>();
  let isQuitting = false;
  const refetch = () => {
    // One after the other, the services that would answer stop.
    if (isQuitting) return;
    // Copied and cleared first: the next event then finds the map empty and starts a timer of its
    // own.
    const predicates = [...stale.values()];
    stale.clear();
    // One call for all notes, so a query that several of them match is invalidated once.
    void queries.invalidateQueries({ predicate: (query) => predicates.some((isStale) => isStale(query)) });
  };
  const spoil = (family: string, matter?: string) => {
    // Has to come before the entry is added, or the map would never be empty. Later events don't
    // move the timer, so a steady stream still brings a refetch about every 400 ms instead of
    // putting it off until the stream ends.
    if (stale.size === 0) setTimeout(refetch, GATHERED_MS);
    stale.set(JSON.stringify([family, matter]), ({ queryKey }) => belongsTo(queryKey, family, matter));
  };
  bridge.on(AppGlobalEvent.APP_QUITTING, () => {
    isQuitting = true;
  });
  for (const channel of VAULT_CONTENT_CHANGES) bridge.on(channel, () => spoil(QueryFamily.CONTENT));
  bridge.on<PushedEvent<Partial<CacheInvalidation>>>(DataGridRendererChannel.INVALIDATE, ({ data }) => {
    for (const matter of listStaleMatters(data)) spoil(QueryFamily.CONTENT, matter);
  });
  bridge.on(VaultRendererChannel.VAULT_UPDATES, () => spoil(QueryFamily.VAULTS));
  bridge.on(SettingsLegacyRendererChannel.SETTINGS_UPDATED, () => spoil(QueryFamily.ACCOUNT));
  bridge.on<readonly TokenMetadata[]>(SettingsLegacyRendererChannel.TOKEN_CACHE_UPDATED, (tokens) => {
    for (const token of tokens) {
      // A deleted token becomes `null`, because `setQueryData` ignores `undefined` and would keep
      // the old one.
      queries.setQueryData([QueryFamily.TOKENS, token.service], token.deleted ? null : token);
    }
  });
}
