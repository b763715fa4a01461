// Started by a test as a process of its own: node doomed-process.ts FOLDER. It publishes numbered events until it is
// killed, and names each seventh, which has to be stored by then.
import { writeSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { initializeDatabaseInfrastructure } from "../../../database/initialize-database-infrastructure.ts";
import { RedactorRegistry } from "../../action-registry/redactor-registry.ts";
import { startEventStore } from "../start-event-store.ts";

const folder = process.argv[2]!;
const container = DIContainer.getInstance();
const bus = new CentralEventBus();
const infrastructure = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
container.bind(ServiceTokens.DatabaseInfra, infrastructure, { type: "singleton" });
container.bind(ServiceTokens.CentralEventBus, bus, { type: "singleton" });
container.bind(ServiceTokens.RedactorRegistry, new RedactorRegistry(), { type: "singleton" });
await startEventStore(container);

for (let n = 1; ; n += 1) {
  const isEnd = n % 7 === 0;
  const type = isEnd ? "import.completed" : "import.stage.completed";
  bus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data: { n } }));
  if (!isEnd) continue;
  writeSync(1, `${n}\n`);
  await nextTurn();
}
