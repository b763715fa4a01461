import { expect, it } from "vitest";
import { findSettingsFolder } from "./find-settings-folder.ts";

it.each([
  ["linux", {}, "/home/ada/.config"],
  ["linux", { XDG_CONFIG_HOME: "/settings" }, "/settings"],
  ["linux", { XDG_CONFIG_HOME: "settings" }, "/home/ada/.config"],
  ["darwin", { XDG_CONFIG_HOME: "/settings" }, "/home/ada/Library/Application Support"],
] as const)("is found on %s with %o", (platform, environment, folder) => {
  expect(findSettingsFolder({ platform, environment, home: "/home/ada" })).toBe(folder);
});
