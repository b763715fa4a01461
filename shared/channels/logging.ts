import type { NamedLogLevel } from "../logging/named-log-level.ts";

/** What the window asks of the logging service, tells it and hears from it. */
export const LOGGING_CHANNELS = {
  TOGGLE_DEBUG_MODE: "logging:toggle-debug-mode",
  SET_DEBUG_MODE: "logging:set-debug-mode",
  SET_EXECUTION_CONTEXT: "logging:set-execution-context",
  SET_LOG_LEVEL: "logging:set-log-level",
  GET_CONFIG: "logging:get-config",
  GET_METRICS: "logging:get-metrics",
  CLEANUP_LOGS: "logging:cleanup-logs",
  GET_CLEANUP_CONFIG: "logging:get-cleanup-config",
  SET_CLEANUP_CONFIG: "logging:set-cleanup-config",
  GET_CLEANUP_STATS: "logging:get-cleanup-stats",
  /** One-way: the window's own log records. */
  RENDERER_LOG: "logging:renderer-log",
  /** One-way: the window can log from now on. */
  RENDERER_READY: "logging:renderer-ready",

  DEBUG_MODE_CHANGED: "logging:debug-mode-changed",
  CONTEXT_CHANGED: "logging:context-changed",
  LOG_LEVEL_CHANGED: "logging:log-level-changed",
  CONFIG_UPDATED: "logging:config-updated",
  ERROR: "logging:error",
  CLEANUP_COMPLETED: "logging:cleanup-completed",
  CLEANUP_CONFIG_CHANGED: "logging:cleanup-config-changed",
} as const;

/** The logging service's events on the bus. */
export const LOGGING_EVENTS = {
  DEBUG_MODE_CHANGED: "debugModeChanged",
  LOG_LEVEL_CHANGED: "logLevelChanged",
  ERROR: "loggingConfigurationError",
  CLEANUP_COMPLETED: "cleanupCompleted",
  CLEANUP_CONFIG_CHANGED: "cleanupConfigChanged",
} as const;

/** What the window sends for each thing that it logs. */
export interface RendererLogRecord {
  /** Milliseconds since the epoch. */
  timestamp: number;
  level: NamedLogLevel;
  loggerName: string;
  message: string;
  processType: "renderer";
  attributes?: Record<string, unknown>;
}

/** Takes the records of every logger name that is not approved. */
export const FALLBACK_RENDERER_LOGGER = "kestrune.renderer";

export const ALLOWED_RENDERER_LOGGER_NAMES: readonly string[] = [
  FALLBACK_RENDERER_LOGGER,
  "kestrune.renderer.main",
  "kestrune.renderer.logger",
  "kestrune.renderer.data-preview.nav-pane",
  "kestrune.renderer.project.document-panel",
];
