import type { NamedLogger } from "./named-logger.ts";

export class OTelLoggerFactory {
  static getLogger(_name: string): NamedLogger {
    return console;
  }
}
