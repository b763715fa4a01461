import { expect, it, vi } from "vitest";
import { parseEnvBoolean, parseLogLevel } from "./environment-switches.ts";

it.each([
  [["TRUE", "Yes", "1", "on"], true],
  [["0", "no", "y", "enabled", " true"], false],
])("reads %j as %s, whatever the fallback", (texts, expected) => {
  for (const text of texts) expect(parseEnvBoolean(text, !expected), text).toBe(expected);
});

it("leaves the fallback where a variable is unset or empty", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  for (const text of [undefined, ""]) {
    expect([parseEnvBoolean(text, true), parseEnvBoolean(text, false)]).toEqual([true, false]);
    expect(parseLogLevel(text, "warn")).toBe("warn");
  }
  expect(warn).not.toHaveBeenCalled();
});

it("takes the four levels in any letter case and warns of any other", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(parseLogLevel("DEBUG", "warn")).toBe("debug");
  expect(parseLogLevel("verbose", "warn")).toBe("warn");
  expect(warn.mock.calls).toEqual([["Invalid LOG_LEVEL: verbose, using default: warn"]]);
});
