import { existsSync } from "node:fs";
import type {
  HITLAdapter,
  HITLApprovalRequest,
  HITLApprovalResponse,
} from "../../action-registry/hitl-adapter.ts";
import type { ApprovalParts, Approvals } from "./start-approvals.ts";

/** Opens what is needed to ask people when somebody first asks or answers: many starts of the application do neither. */
export class ApprovalService implements HITLAdapter {
  readonly #parts: ApprovalParts;
  #opened: Promise<Approvals> | undefined;
  #isClosed = false;

  constructor(parts: ApprovalParts) {
    this.#parts = parts;
  }

  async open(): Promise<Approvals> {
    // The window looks again for questions when it hears that the last ones were withdrawn.
    if (this.#isClosed) throw new Error("Nobody can be asked any more");
    this.#opened ??= this.#start().catch((error: unknown) => {
      this.#opened = undefined;
      throw error;
    });
    return this.#opened;
  }

  async requestApproval(request: HITLApprovalRequest): Promise<HITLApprovalResponse> {
    const { adapter } = await this.open();
    return adapter.requestApproval(request);
  }

  /** For an agent that is gone. */
  async withdrawQuestionsOf(agentId: string): Promise<void> {
    const opened = await this.#opened?.catch(() => undefined);
    await opened?.manager.cancelActionRequests(({ requestedBy }) => requestedBy.actorId === agentId);
  }

  /** The vaults about which somebody was asked something. */
  async listVaults(): Promise<string[]> {
    const { listVaultsOfJobs } = await import("../jobs/list-vaults-of-jobs.ts");
    return listVaultsOfJobs(this.#locateJobs());
  }

  /** What was asked about a vault goes with its records: programs outside do so without any conversation. */
  async forgetVault(vaultId: string): Promise<void> {
    if (!existsSync(this.#locateJobs())) return;
    const { manager, jobStore } = await this.open();
    // As long as a question is there, whoever waits for the answer can be told.
    await manager.cancelActionRequests(({ metadata }) => metadata?.vaultId === vaultId);
    const count = await jobStore.forgetVault(vaultId);
    if (count === 0) return;
    const { overwriteDeletedTexts } = await import(
      "../../../database/overwriting/overwrite-deleted-texts.ts"
    );
    await overwriteDeletedTexts(this.#parts.dbInfra.connectionManager);
  }

  /** For good. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const opened = await this.#opened?.catch(() => undefined);
    this.#opened = undefined;
    await opened?.stop();
  }

  #locateJobs(): string {
    return this.#parts.dbInfra.connectionManager.getDatabasePath("jobs.db");
  }

  async #start(): Promise<Approvals> {
    const { startApprovals } = await import("./start-approvals.ts");
    return startApprovals(this.#parts);
  }
}
