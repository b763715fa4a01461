import { expect, it } from "vitest";
import { DEFAULT_FEATURE_FLAGS } from "../../../../shared/settings/feature-flags.ts";
import { FlagCache } from "./flag-cache.ts";

const FLAG = "embedding-enabled";
const FLAG_ON = { ...DEFAULT_FEATURE_FLAGS, [FLAG]: true };

it("follows the user whose flags were stored or loaded last", async () => {
  const cache = new FlagCache();
  cache.update("anna", { [FLAG]: true });
  expect(cache.isEnabled(FLAG)).toBe(true);
  expect(cache.isEnabled("constructor")).toBe(false);
  expect(cache.getInitialFlags("ben")).toEqual({
    flags: DEFAULT_FEATURE_FLAGS,
    userId: "ben",
    isCached: false,
  });

  await cache.prefetch("ben", { getUserSettings: async () => undefined });
  expect(cache.isEnabled(FLAG)).toBe(false);
  expect(cache.getInitialFlags("anna")).toEqual({ flags: FLAG_ON, userId: "anna", isCached: true });

  cache.setCurrentUserId("anna");
  cache.invalidate("anna");
  expect(cache.isEnabled(FLAG)).toBe(false);
  expect(cache.getCurrentUserId()).toBe("anna");
});

it("keeps what it has when the stored flags can't be read", async () => {
  const cache = new FlagCache();
  cache.update("anna", FLAG_ON);
  const storage = { getUserSettings: () => Promise.reject(new Error("disk I/O error")) };
  expect(await cache.prefetch("ben", storage)).toEqual(DEFAULT_FEATURE_FLAGS);
  expect(cache.getInitialFlags()).toEqual({ flags: FLAG_ON, userId: "anna", isCached: true });
});
