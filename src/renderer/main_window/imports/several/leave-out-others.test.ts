/*
 * Checks which exclusions a folder's import gets when other rows bring two of its places.
 */
import { expect, it } from "vitest";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { leaveOutOthers } from "./leave-out-others.ts";

// Undefined means that nothing changes: in the third case no place is new, in the fourth none was
// left out before.
it.each([
  ["a new source", undefined, ["/Club.ics", "/Old.mbox"]],
  ["one that has left out some before", ["*.iso", "/Old.mbox"], ["*.iso", "/Old.mbox", "/Club.ics"]],
  ["one that has left out all of them before", ["/Club.ics", "/Old.mbox"], undefined],
  ["one that may hold them", ["*.iso"], undefined],
])("tells what other rows bring of a folder that is %s", (_, userExcludes, expected) => {
  const target =
    userExcludes && ({ metadata: { "import.settings": { userExcludes } } } as unknown as UiDatastore);
  expect(leaveOutOthers(["/Club.ics", "/Old.mbox"], target)).toEqual(expected);
});
