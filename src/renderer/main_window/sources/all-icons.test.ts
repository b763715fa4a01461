/*
 * Checks findIcon and the list of names against the icon package itself.
 */
import { expect, it } from "vitest";
import { findIcon, ICON_NAMES } from "./all-icons.ts";

it("every name to choose from has its icon, and so have earlier names", () => {
  expect(ICON_NAMES.length).toBeGreaterThan(1000);
  expect(ICON_NAMES.filter((name) => !findIcon(name))).toEqual([]);
  expect(["music", "grid-2x2", "arrow-down-0-1"].map(findIcon)).not.toContain(undefined);
});

// Names close to other things in the package must not pass: "icon", for one, is looked up as
// "IconIcon".
it("takes nothing for an icon that is none", () => {
  expect(["icon", "icons", "create-lucide", "no-such-thing"].map(findIcon)).toEqual(Array(4).fill(undefined));
});
