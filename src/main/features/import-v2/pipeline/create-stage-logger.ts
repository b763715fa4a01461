/*
 * Wraps a `NamedLogger` so that each call adds the name of the stage to its attributes.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { StageLogger } from "../framework/stage-logger.ts";

/** Says with each record which stage it comes from. */
export function createStageLogger(logger: NamedLogger, stage: string): StageLogger {
  return {
    // `attributes` are spread after `stage`, so a `stage` among them would win.
    debug: (message, attributes) => logger.debug(message, { stage, ...attributes }),
    info: (message, attributes) => logger.info(message, { stage, ...attributes }),
    warn: (message, attributes) => logger.warn(message, { stage, ...attributes }),
    // Here `error` comes last and replaces an attribute of that name.
    error: (message, error, attributes) => logger.error(message, { stage, ...attributes, error }),
  };
}
