/*
 * Deletes three sources through a stubbed bridge and checks the toasts that tell how it ended.
 * Each case sets which sources a later query still finds and what the final event carries. The
 * order counts: the listeners are registered first, then the deletion is asked for, and only then
 * is its end fired by hand.
 */
import { expect, it, vi } from "vitest";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";

/**
 * Holds one listener per channel, so a later one replaces an earlier one of the same channel.
 */
const listeners = new Map<string, (event: object) => void>();
const kestrune = {
  on: (channel: string, listener: (event: object) => void) => listeners.set(channel, listener),
  request: vi.fn(),
};
vi.stubGlobal("window", { kestrune });
vi.stubGlobal("localStorage", { setItem: vi.fn() });
/**
 * Imported here and not at the top, because static imports are evaluated before any stub is in
 * place.
 */
const { deleteSources, followDeletions } = await import("./deletions.ts");
const { toastStore } = await import("../notifications/notify.ts");

const source = (name: string) => ({ guid: name, name }) as UiDatastore;
const SOURCES = ["Mail", "Notes", "Photos"].map(source);
const REASON = { guid: "Mail", success: false, error: "The disk is full" };

it.each([
  ["all are gone", [], {}, ["Deleted 3 sources"]],
  [
    "their files can't be reached",
    [],
    { results: [{ guid: "Mail", success: true, filesDeleted: false }] },
    [expect.stringMatching(/^Deleted 3 sources, but for their files .* can’t be reached/)],
  ],
  [
    "one is left",
    ["Mail"],
    { results: [REASON] },
    ["“Mail” could not be deleted. The drive is full. Make room on it, then try again.", "Deleted 2 sources"],
  ],
  [
    "the list of results was too long",
    ["Mail", "Notes", "Photos"],
    { _compressed: true },
    ["“Mail” and 2 others could not be deleted. The reason stands in Kestrune’s log. Try again."],
  ],
])("tells how the deletion of several sources ended: %s", async (_what, remaining, data, told) => {
  toastStore.set([]);
  // Looks like a page with a limit of 1: a single row, but the count of all. Three remaining
  // sources give the row of "Mail" and a count of 3, hence "and 2 others".
  const left = { data: remaining.slice(0, 1).map(source), totalCount: remaining.length };
  kestrune.request.mockImplementation(async (channel) =>
    channel === DataGridIpcChannel.QUERY ? left : { accepted: true },
  );
  followDeletions();
  await deleteSources("vault-1", SOURCES);
  listeners.get(DatastoreEventType.BULK_DELETE_COMPLETED)!({ data });
  // The listener queries before it tells anything and nobody awaits it, so the toasts come a
  // little later.
  await vi.waitFor(() => expect(toastStore.value.map(({ message }) => message)).toEqual(told));
});
