/*
 * Declares how logging talks to the window: which bus events are passed on to it, and which
 * requests it may send, with zod schemas for the payloads that have a set shape. The chain starts
 * with the event channels, which map a LOGGING_EVENTS name to a LOGGING_CHANNELS one, and goes on
 * with the direct request channels. LoggingConfigurationService hands the finished config to its
 * base class and registers a handler for the request channels. The imports from the service
 * modules are types only, so they vanish at run time and form no cycle with the service, which
 * imports this config as a value.
 */
import { z } from "zod";
import { LOGGING_CHANNELS, LOGGING_EVENTS } from "../../../../shared/channels/logging.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { LogCleanupConfig, LogCleanupResult } from "./log-cleanup-service.ts";
import type { SentCleanupStats } from "./logging-configuration-service.ts";

/**
 * The service derives its LoggingExecutionContext type from this enum, so a value added here must
 * also get a log level in the service's table, or that table no longer compiles.
 */
export const LoggingExecutionContextSchema = z.enum(["development", "production", "debugMode"]);

/**
 * With partial() every field may be missing, so a request names just what it wants to change: {
 * retentionDays: 3 } is valid and leaves the rest to the stored settings. When scheduledInterval
 * is present it must be above zero, so 0 is refused.
 */
const CleanupConfigSchema = z
  .object({
    enabled: z.boolean(),
    retentionDays: z.number(),
    runOnStartup: z.boolean(),
    runOnShutdown: z.boolean(),
    dryRun: z.boolean(),
    scheduledCleanup: z.boolean(),
    scheduledInterval: z.number().positive(),
    everyFile: z.boolean(),
  })
  .partial();

/**
 * The two one-off requests, CLEANUP_LOGS and GET_CLEANUP_STATS, pick a few cleanup fields and may
 * come without any payload, hence the outer optional(). SET_CLEANUP_CONFIG omits everyFile, so
 * that option can be asked for in a single run but is not part of the settings the window stores.
 * The z.custom calls have no check function: they give the response its TypeScript type and accept
 * whatever value comes.
 */
export const loggingChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(LOGGING_EVENTS.DEBUG_MODE_CHANGED, {
      rendererChannel: LOGGING_CHANNELS.DEBUG_MODE_CHANGED,
      priority: "high",
      batching: false,
      description: "Debug mode state change notification",
    })
    .withEventChannel(LOGGING_EVENTS.LOG_LEVEL_CHANGED, {
      rendererChannel: LOGGING_CHANNELS.LOG_LEVEL_CHANGED,
      priority: "medium",
      batching: false,
      description: "Log level change notification",
    })
    .withEventChannel(LOGGING_EVENTS.ERROR, {
      rendererChannel: LOGGING_CHANNELS.ERROR,
      priority: "high",
      batching: false,
      description: "Logging configuration error notification",
    })
    .withEventChannel(LOGGING_EVENTS.CLEANUP_COMPLETED, {
      rendererChannel: LOGGING_CHANNELS.CLEANUP_COMPLETED,
      priority: "medium",
      batching: false,
      description: "Cleanup operation completed notification",
    })
    .withEventChannel(LOGGING_EVENTS.CLEANUP_CONFIG_CHANGED, {
      rendererChannel: LOGGING_CHANNELS.CLEANUP_CONFIG_CHANGED,
      priority: "medium",
      batching: false,
      description: "Cleanup configuration change notification",
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.TOGGLE_DEBUG_MODE, {
      description: "Toggle debug mode on/off",
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.SET_DEBUG_MODE, {
      description: "Set debug mode state",
      requestSchema: z.object({ enabled: z.boolean() }),
      responseSchema: z.object({ success: z.boolean(), debugMode: z.boolean().optional() }),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.SET_EXECUTION_CONTEXT, {
      description: "Set execution context",
      requestSchema: z.object({ context: LoggingExecutionContextSchema }),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.GET_CONFIG, {
      description: "Get current logging configuration",
      responseSchema: z.object({
        debugMode: z.boolean(),
        context: LoggingExecutionContextSchema,
        loggerCount: z.int(),
        fileLoggerCount: z.int(),
      }),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.GET_METRICS, { description: "Get logger metrics" })
    .withDirectResponseChannel(LOGGING_CHANNELS.SET_LOG_LEVEL, {
      description: "Set log level",
      requestSchema: z.object({
        level: z.string(),
        loggerName: z.string().optional(),
        transport: z.enum(["console", "file"]).optional(),
      }),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.CLEANUP_LOGS, {
      description: "Cleanup old log files",
      requestSchema: z
        .object({
          config: CleanupConfigSchema.pick({
            retentionDays: true,
            enabled: true,
            everyFile: true,
          }).optional(),
          dryRun: z.boolean().optional(),
        })
        .optional(),
      responseSchema: z.custom<{ success: boolean; result: LogCleanupResult }>(),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.GET_CLEANUP_CONFIG, {
      description: "Get cleanup configuration",
      responseSchema: z.custom<{ config: LogCleanupConfig }>(),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.SET_CLEANUP_CONFIG, {
      description: "Set cleanup configuration",
      requestSchema: z.object({ config: CleanupConfigSchema.omit({ everyFile: true }) }),
    })
    .withDirectResponseChannel(LOGGING_CHANNELS.GET_CLEANUP_STATS, {
      description: "Get cleanup statistics",
      requestSchema: z
        .object({ config: CleanupConfigSchema.pick({ retentionDays: true, everyFile: true }).optional() })
        .optional(),
      responseSchema: z.custom<SentCleanupStats>(),
    }),
);
