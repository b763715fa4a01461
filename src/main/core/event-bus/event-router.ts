import type { BusEvent } from "./bus-event.ts";

/** Looks at every event of the bus and delivers those that it wants. */
export interface EventRouter {
  readonly routerName: string;
  shouldRoute(event: BusEvent): boolean;
  route(event: BusEvent): void | Promise<void>;
  destroy?(): void;
  dispose?(): void | Promise<void>;
}
