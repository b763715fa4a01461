/*
 * Joins a bus, router, writer and registry over one fresh database, so that a test can publish
 * through the bus and read the stored rows back over the same connection. It has to be called
 * while a test runs, because onTestFinished ties the router's disposal to that test.
 */
import { onTestFinished } from "vitest";
import { type BusEvent, createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { RedactorRegistry } from "../../action-registry/redactor-registry.ts";
import { EventStoreRouter, type EventStoreRouterOptions } from "../event-store-router.ts";
import { EventStoreWriter } from "../event-store-writer.ts";
import { PersistableEventRegistry } from "../persistable-event-registry.ts";

/** A bus whose events of these types are stored, in a database of its own. */
export async function openTestStore(
  types: readonly string[],
  options: EventStoreRouterOptions = {},
  redactors = new RedactorRegistry(),
) {
  const { connection } = await applicationDatabase("eventstore");
  const registry = new PersistableEventRegistry();
  registry.register(types.map((type) => ({ channel: type, domainType: type })));
  const writer = new EventStoreWriter(connection.raw, redactors);
  const router = new EventStoreRouter(writer, registry, options);
  onTestFinished(() => router.dispose());
  const bus = new CentralEventBus();
  bus.attachRouter(router);
  // The fields are spread last, so they win over what createBusEvent has set, even over type.
  const publish = (type: string, data: unknown = {}, fields: Partial<BusEvent> = {}) =>
    bus.publish({ ...createBusEvent({ type, category: "SYSTEM", severity: "info", data }), ...fields });
  // The column goes into the SQL as it stands, so an expression works as well as a name.
  const stored = <Value>(column: string) =>
    connection
      .all<{ value: Value }>(`SELECT ${column} AS value FROM events ORDER BY seq`)
      .map(({ value }) => value);
  return { connection, router, bus, publish, stored };
}
