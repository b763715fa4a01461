/*
 * Checks the defaults of the log switches and which variable wins. Each row holds an environment,
 * then the expected level, console switch and file switch.
 */
import { afterEach, expect, it, vi } from "vitest";
import { loadDevelopmentConfig } from "./load-development-config.ts";

afterEach(() => void vi.unstubAllEnvs());

it.each([
  [{}, "warn", true, true],
  [{ NODE_ENV: "development" }, "info", true, true],
  [{ NODE_ENV: "test" }, "warn", true, false],
  [{ KESTRUNE_LOG_LEVEL: "", LOG_LEVEL: "DEBUG", ENABLE_CONSOLE_LOGS: "enabled" }, "debug", false, true],
  [
    { NODE_ENV: "test", KESTRUNE_LOG_LEVEL: "error", LOG_LEVEL: "info", ENABLE_FILE_LOGS: "Yes" },
    "error",
    true,
    true,
  ],
])("reads %o", (environment, level, enableConsole, enableFileLogging) => {
  // Blanks out every variable that is read, so that the shell running the tests cannot change the
  // outcome. A row is spread after these and overrides them.
  const unset = {
    NODE_ENV: "",
    KESTRUNE_LOG_LEVEL: "",
    LOG_LEVEL: "",
    ENABLE_CONSOLE_LOGS: "",
    ENABLE_FILE_LOGS: "",
  };
  for (const [name, value] of Object.entries({ ...unset, ...environment })) vi.stubEnv(name, value);
  expect(loadDevelopmentConfig()).toEqual({ logging: { level, enableConsole, enableFileLogging } });
});
