import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationHost } from "../../augmentation/operations/augmentation-operation.ts";
import { GRAPH_CONSUMER, type GraphJobSource } from "./graph-job-source.ts";
import type { ProjectedDatastores } from "./projected-datastores.ts";

export interface GraphProjectionJobsParts {
  readonly host: Pick<AugmentationHost, "createAndRunJob">;
  readonly projected: Pick<ProjectedDatastores, "forget" | "listMissing" | "settleMissed">;
}

const GRAPH_PROJECTION_ACTOR_ID = "graph-projection";

const logger = OTelLoggerFactory.getLogger("kestrune.graph.projection-jobs");

/** Has jobs created that project blocks into the entity graph. */
export class GraphProjectionJobs {
  readonly #parts: GraphProjectionJobsParts;

  constructor(parts: GraphProjectionJobsParts) {
    this.#parts = parts;
  }

  /** Null when no job could be made. Fails where the datastore has one already. */
  async create(source: GraphJobSource): Promise<string | null> {
    const { host, projected } = this.#parts;
    const { vaultId, datastoreGuid } = source;
    // Until the job is complete.
    await projected.forget(vaultId, datastoreGuid);
    const actor = { actorType: "app", actorId: GRAPH_PROJECTION_ACTOR_ID, vaultId };
    const jobId = await host.createAndRunJob("graph_projection", source, JSON.stringify(actor));
    if (jobId && source.isWhole) await projected.settleMissed(vaultId, datastoreGuid);
    return jobId;
  }

  /** Has every datastore projected that the graph is not in line with. Never fails: the next call tries again. */
  async catchUp(vaultId: string): Promise<void> {
    try {
      for (const datastoreGuid of this.#parts.projected.listMissing(vaultId)) {
        await this.#projectWhole(vaultId, datastoreGuid);
      }
    } catch (error) {
      logger.warn("The graph could not catch up", { vaultId, error: messageOf(error) });
    }
  }

  async #projectWhole(vaultId: string, datastoreGuid: string): Promise<void> {
    try {
      await this.create({ vaultId, datastoreGuid, consumerName: GRAPH_CONSUMER, isWhole: true });
    } catch (error) {
      // Most likely a job of the datastore is at work.
      logger.info("A datastore is not projected now", { vaultId, datastoreGuid, error: messageOf(error) });
    }
  }
}
