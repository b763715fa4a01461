/*
 * Describes what the event manager and a family of request handlers expect of each other. The
 * manager reads a family's metadata, passes it a configuration to get its handlers, then calls
 * setup and, at the end, cleanup where there is one.
 */
import type { ShellWindow } from "../../../shell/api/window.ts";
import type { EventManager } from "./event-manager.ts";

export const HandlerDomain = {
  SYSTEM: "SYSTEM",
  FILESYSTEM: "FILESYSTEM",
  SETTINGS: "SETTINGS",
  EXTERNAL_SERVICE: "EXTERNAL_SERVICE",
  NAVIGATION: "NAVIGATION",
} as const;

export type HandlerDomain = (typeof HandlerDomain)[keyof typeof HandlerDomain];

export interface HandlerMetadata {
  domain: HandlerDomain;
  dependencies: readonly HandlerDomain[];
  requiredServices: readonly string[];
}

export interface HandlerConfig {
  /**
   * Undefined when the family is registered before the main window is set.
   */
  window: ShellWindow | undefined;
  service: EventManager;
}

export interface RequestHandlers {
  setup(): void;
  cleanup?(): void;
}

/** A class whose one instance serves the requests of one domain of the older interface. */
export interface HandlerFamily {
  getMetadata(): HandlerMetadata;
  getInstance(config: HandlerConfig): RequestHandlers;
}
