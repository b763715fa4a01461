import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { openJobStore } from "../jobs/open-job-store.ts";
import type { SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import { ActionRegistryHITLAdapter, type ActiveUserSource } from "./action-registry-hitl-adapter.ts";
import { ApprovalDesk } from "./approval-desk.ts";
import { HITLManager } from "./hitl-manager.ts";
import { StandingApprovals } from "./standing-approvals.ts";

export interface ApprovalParts extends ActiveUserSource {
  readonly eventBus: CentralEventBus;
  readonly dbInfra: Pick<DatabaseInfrastructure, "connectionManager">;
  /** Has an agent run as it is stored from now on. */
  readonly refreshAgent: (agentId: string) => Promise<void>;
}

export interface Approvals {
  readonly jobStore: SQLiteJobStore;
  readonly manager: HITLManager;
  readonly adapter: ActionRegistryHITLAdapter;
  readonly desk: ApprovalDesk;
  readonly standing: StandingApprovals;
  stop(): Promise<void>;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.hitl");

export async function startApprovals({
  eventBus,
  dbInfra,
  contextService,
  refreshAgent,
}: ApprovalParts): Promise<Approvals> {
  const jobStore = await openJobStore(dbInfra.connectionManager.getDatabasePath("jobs.db"), eventBus);
  const standing = new StandingApprovals(() => createSystemDatabaseAPI().get("actors.db"), refreshAgent);
  const manager = new HITLManager({
    store: jobStore,
    eventBus,
    onApprovalRemembered: (approval) => standing.remember(approval),
  });
  await manager.initialize();
  void jobStore
    .forgetClosedCards()
    .catch((error: unknown) => logger.warn("Cards of closed questions stay until the next start", { error }));
  const stopListening = eventBus.subscribe(VaultEventType.VAULT_DELETED, async ({ data }) => {
    const { vaultId } = data as { readonly vaultId: string };
    await manager
      .cancelActionRequests(({ metadata }) => metadata?.vaultId === vaultId)
      .catch((error: unknown) =>
        logger.warn("Questions about a deleted vault stay open", { vaultId, error }),
      );
  });
  return {
    jobStore,
    manager,
    standing,
    adapter: new ActionRegistryHITLAdapter(manager, eventBus, { contextService }),
    desk: new ApprovalDesk({
      manager,
      contextService,
      getSecretStore: () => DIContainer.getInstance().resolve(ServiceTokens.SecretStore),
    }),
    stop: () => {
      stopListening();
      return manager.cleanup().finally(() => jobStore.close());
    },
  };
}
