import { onTestFinished } from "vitest";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import type { DatabaseInfrastructure } from "../../../../database/database-infrastructure.ts";

/** For those who ask the container for the databases, until the test ends. */
export function provideDatabases(dbInfra: DatabaseInfrastructure): void {
  DIContainer.getInstance().bind(ServiceTokens.DatabaseInfra, dbInfra, { type: "singleton" });
  onTestFinished(() => DIContainer.getInstance().reset());
}
