/*
 * Makes the one logger that the file handles here share.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

export const mainHandlesLogger = OTelLoggerFactory.getLogger("MainHandles");
