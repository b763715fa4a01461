/*
 * Checks the sentence and the link that describeChange makes from a change, one table row per
 * case. A row gives just the fields that matter to it; the test body fills in the rest, joins
 * subject and text with a colon and compares the link separately. An undefined link in a row means
 * that there must be none.
 */
import { expect, it } from "vitest";
import type { AgentChange } from "../../../../shared/agent/agent-change.ts";
import { describeChange } from "./describe-change.ts";

const thread = { id: "t1", title: "Tidy up" };

it.each<[Partial<AgentChange>, string, string | undefined]>([
  [
    { deed: "Renamed", thing: { kind: "source", id: "3", name: "Post" }, formerName: "Mail" },
    "Post: Renamed by Archivist. It was “Mail”",
    "#/browse/3?view=about",
  ],
  [
    { deed: "Source deleted", thing: { kind: "source", name: null }, actorName: null },
    "A source: Source deleted by an assistant",
    undefined,
  ],
  [
    {
      deed: "Summed up",
      thing: { kind: "entry", id: "8", name: "Dear Ada", datastoreId: 3, rootId: 7, count: 3 },
    },
    "Dear Ada and 2 more: Summed up by Archivist",
    "#/browse/3/7?at=8",
  ],
  [
    { deed: "File written", thing: { kind: "file", id: "4", name: "plan.md" }, thread },
    "plan.md: File written by Archivist",
    "#/ask/t1",
  ],
  [
    { deed: "Updates scheduled", thing: { kind: "schedule", id: "auto-1", name: "Roam" } },
    "Update of “Roam”: Updates scheduled by Archivist",
    "#/settings/schedules",
  ],
  [{ isFromOutside: true, actorName: "Sorter" }, "Kestrune: Changed by “Sorter”", undefined],
])("says of %j: %s", (details, expected, place) => {
  // The row's fields are spread last, so `actorName: null` replaces “Archivist” and leads to “an
  // assistant”.
  const change = { id: 1, time: 1, actionId: "", actorName: "Archivist", isFromOutside: false, ...details };
  // The schedule row expects this name from the map, not the “Roam” stored with its change.
  const { subject, text, href } = describeChange(change, new Map([["auto-1", "Update of “Roam”"]]));
  expect(`${subject}: ${text}`).toBe(expected);
  expect(href).toBe(place);
});
