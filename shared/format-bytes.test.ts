/*
 * Pins that units step by 1000 and bytes stay spelled out.
 */
import { expect, it } from "vitest";
import { formatBytes } from "./format-bytes.ts";

it("sizes read like text", () => {
  expect([0, 999, 4_200_000, 4e12].map(formatBytes)).toEqual(["0 bytes", "999 bytes", "4.2 MB", "4 TB"]);
});
