/*
 * Provides the one named logger that the bootstrap steps share.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

export const bootstrapLogger = OTelLoggerFactory.getLogger("kestrune.startup.bootstrap");
