/*
 * Prints the bus events that pass its filters to the console. The options and the environment are
 * merged once, in the constructor, and the result is shared with the formatter, so filter and text
 * follow the same settings. The bus asks shouldRoute first; route itself filters nothing and
 * prints whatever it is given.
 */
import type { BusEvent } from "./bus-event.ts";
import { type ConsoleRouterConfig, resolveConsoleRouterConfig } from "./console-router-config.ts";
import { ConsoleEventFormat, isStreamingEvent } from "./console-router-format.ts";
import type { EventRouter } from "./event-router.ts";
import { SSEventType } from "./ss-event-type.ts";

const URGENT_CATEGORIES: ReadonlySet<string> = new Set(["ERROR", "CRITICAL"]);

/** Echoes bus events to the console, for developers. */
export class ConsoleRouter implements EventRouter {
  readonly routerName = "ConsoleRouter";
  readonly #config: ConsoleRouterConfig;
  readonly #format: ConsoleEventFormat;

  constructor(options: boolean | Partial<ConsoleRouterConfig> = {}) {
    this.#config = resolveConsoleRouterConfig(options, process.env);
    this.#format = new ConsoleEventFormat(this.#config);
  }

  /**
   * Each check can only reject, so an event has to pass them all. A streaming event is held back
   * even if it is an error or listed in includeTypes, unless streaming is switched on.
   */
  shouldRoute(event: BusEvent): boolean {
    const { verbosity, showStreamingEvents, showLoggingEvents } = this.#config;
    if (verbosity === 0) return false;
    if (!showStreamingEvents && isStreamingEvent(event)) return false;
    if (!showLoggingEvents && event.type === SSEventType.LOGGING_LOG_ENTRY) return false;
    if (verbosity === 1 && !isError(event) && !URGENT_CATEGORIES.has(event.category)) return false;
    return this.#passesTypes(event) && this.#passesPatterns(event);
  }

  route(event: BusEvent): void {
    console[this.#consoleLevel(event)](this.#format.format(event));
  }

  #passesTypes({ type }: BusEvent): boolean {
    const { includeTypes, excludeTypes } = this.#config;
    return includeTypes.length > 0 ? includeTypes.includes(type) : !excludeTypes.includes(type);
  }

  #passesPatterns({ type }: BusEvent): boolean {
    const { includePatterns, excludePatterns } = this.#config;
    // Unlike `test`, `search` finds the same again when a pattern has the "g" flag.
    const matches = (pattern: RegExp) => type.search(pattern) >= 0;
    // No include patterns means no restriction; otherwise one match is enough. A single exclude
    // match rejects the event regardless.
    return (includePatterns.length === 0 || includePatterns.some(matches)) && !excludePatterns.some(matches);
  }

  /**
   * Severity and category are both consulted, and errors are tested before warnings: category
   * "ERROR" with severity "warning" goes to console.error. Other events go to console.debug at
   * verbosity 4.
   */
  #consoleLevel(event: BusEvent): "error" | "warn" | "debug" | "info" {
    if (isError(event) || event.category === "ERROR") return "error";
    if (event.severity === "warning" || event.category === "WARNING") return "warn";
    return this.#config.verbosity === 4 ? "debug" : "info";
  }
}

function isError({ severity }: BusEvent): boolean {
  return severity === "error" || severity === "fatal";
}
