import { expect, it } from "vitest";
import { SETTINGS_DEFINITIONS } from "./settings-definitions.ts";

const entry = { enabled: true, paths: ["/photos"] };
const media = (datasources: unknown, paths: unknown = []) => ({
  default: { enabled: false, paths },
  datasources,
});

it.each([
  ["datasourceMediaRendering", media({}, [1]), true],
  ["datasourceMediaRendering", media({ other: { ...entry, maxSize: 0, allowedTypes: [] } }), true],
  ["datasourceMediaRendering", { default: entry }, false],
  ["datasourceMediaRendering", media({ roam: { ...entry, paths: [1] } }), false],
  ["datasourceMediaRendering", media({ roam: { ...entry, maxSize: "10MB" } }), false],
  ["terminalSetupState", "token_only", true],
  ["terminalSetupState", "Token_only", false],
  ["telegramOwnerUserId", null, true],
  ["telegramOwnerUserId", 0, false],
  ["telegramBotIdentity", { botId: 1, username: "x" }, true],
  ["telegramBotIdentity", { botId: "1", username: "x" }, false],
])("%s takes %j: %s", (key, value, isTaken) => {
  expect(SETTINGS_DEFINITIONS.get(key)?.validation.validate(value)).toBe(isTaken);
});
