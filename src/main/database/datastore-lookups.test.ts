/*
 * Runs both datastore look-ups against a real temporary vault holding one existing datastore and
 * one recorded deletion.
 */
import { expect, it } from "vitest";
import { DatabaseAPI } from "./database-api.ts";
import { datastoreDeletionEventExists, findDatastoreIdByGuid } from "./datastore-lookups.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";
import { userContext } from "./testing/test-contexts.ts";

it("finds a datastore and the record of its deletion by guid", async () => {
  const api = new DatabaseAPI(userContext("vault-1a"), tempInfrastructure({}, "vault-1a"));
  // The tables have just the columns the look-ups read. Each guid stands in one table only, so a
  // look-up in the wrong table would show.
  api.vaultRaw("1a").exec(`
    CREATE TABLE datastore (_id INTEGER PRIMARY KEY, guid TEXT);
    CREATE TABLE event_delete (event_id INTEGER PRIMARY KEY, datastore_guid TEXT);
    INSERT INTO datastore VALUES (7, 'kept');
    INSERT INTO event_delete VALUES (1, 'deleted');`);
  expect(findDatastoreIdByGuid(api.vaultRaw("1a"), "kept")).toBe(7);
  expect(findDatastoreIdByGuid(api.vaultRaw("1a"), "deleted")).toBeUndefined();
  // Takes the id with its prefix, while the raw connection above was fetched without it; both must
  // reach the same vault.
  expect(await datastoreDeletionEventExists(api, "vault-1a", "kept")).toBe(false);
  expect(await datastoreDeletionEventExists(api, "vault-1a", "deleted")).toBe(true);
});
