import { join, normalize } from "node:path";
import { getAppFacade } from "./app-facade.ts";

const COMMON_USER_PATHS = {
  kestruneUserData: [],
  config: ["config"],
  temp: ["config", "temp"],
  help: ["config", "help"],
  helpExports: ["config", "help", "exports"],
  logs: ["config", "logs"],
  sourceData: ["config", "sourceData"],
  mergedData: ["config", "merge"],
  database: ["config", "database"],
  "kestrune.db": ["config", "database", "kestrune.db"],
  "jobs.db": ["config", "database", "jobs.db"],
  telemetry: ["config", "logs", "telemetry"],
} as const;

export type CommonUserPathType = keyof typeof COMMON_USER_PATHS;

/** Names one of the application's own folders and files. Nothing is created. */
export function getCommonUserPath(type: "help", ...segments: string[]): string;
export function getCommonUserPath(type: CommonUserPathType): string;
export function getCommonUserPath(type: CommonUserPathType, ...segments: string[]): string {
  if (!Object.hasOwn(COMMON_USER_PATHS, type)) throw new Error(`Unknown "type" => "${type}"`);
  const path = join(getUserDataPath(), ...COMMON_USER_PATHS[type]);
  return type === "help" ? join(path, ...segments) : path;
}

export function getUserDataPath(): string {
  return normalize(getAppFacade().app.getPath("userData"));
}
