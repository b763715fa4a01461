import {
  type ContextPackageDeliveryResult,
  ContextPackageManifestSchema,
  type PackageChunk,
} from "../../../../../shared/context-packages/package-manifest.ts";
import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import { findSourcesWithoutRoom } from "../../source-selection/queries/list-left-out-sources.ts";
import type { ResolvedSourceSet } from "../../source-selection/resolved-source-set.ts";
import type { ChunkPlan } from "../chunks/chunk-projection-sources.ts";
import { MANIFEST } from "../files/artifact-store.ts";
import type { ContextPackageJobRequest } from "../runner/context-package-job-request.ts";
import { nameIncludedSources } from "./name-included-sources.ts";

export interface ManifestParts {
  readonly request: ContextPackageJobRequest;
  readonly packageId: string;
  readonly createdAt: number;
  readonly finalizedAt: number;
  readonly sources: Omit<ResolvedSourceSet, "projectionSources">;
  /** Of how many sources there are texts. */
  readonly textCount: number;
  readonly plan: Omit<ChunkPlan, "texts">;
}

/** Gives the manifest as it is stored. It names each source, and there may be very many: to be done in a thread. */
export function writeManifest({
  request,
  packageId,
  createdAt,
  finalizedAt,
  sources: { inventoryJson, sourceAccounting, warnings },
  textCount,
  plan,
}: ManifestParts): Uint8Array {
  const { jobId, vaultId, selectors, profile, budget } = request;
  const sourceInventory: SourceInventoryItem[] = JSON.parse(inventoryJson);
  // The schema also puts the fields in their order.
  const manifest = ContextPackageManifestSchema.parse({
    packageId,
    jobId,
    vaultId,
    status: "succeeded",
    createdAt: new Date(createdAt).toISOString(),
    finalizedAt: new Date(finalizedAt).toISOString(),
    selectors,
    sourceInventory,
    sourceAccounting,
    projection: {
      profile,
      tokenBudget: budget.tokenBudget,
      chunkCount: plan.chunks.length,
      tokenEstimate: plan.tokenEstimate,
      byteEstimate: plan.byteEstimate,
      lossiness: plan.lossiness,
      omittedSourceIds: findSourcesWithoutRoom(sourceInventory, textCount).map(({ sourceId }) => sourceId),
    },
    chunks: plan.chunks,
    citationMap: plan.citationMap,
    deliveryResults: buildDeliveryResults(request, packageId, plan.chunks),
    validation: { status: "valid", failures: [] },
    policy: {
      decisions: [
        { code: "context-package.source-scope", status: "allowed", count: sourceAccounting.included },
      ],
    },
    warnings: [...warnings, ...plan.warnings],
  });
  const stored = nameIncludedSources(manifest, { keepsDatastores: true });
  return Buffer.from(`${JSON.stringify(stored, null, 2)}\n`);
}

function buildDeliveryResults(
  { deliveries, vaultId }: ContextPackageJobRequest,
  packageId: string,
  chunks: readonly PackageChunk[],
): ContextPackageDeliveryResult[] {
  return deliveries.map((delivery) => {
    const result = { packageId, mode: delivery.mode, status: "delivered" } as const;
    if (delivery.mode === "mcp-resource") {
      const [vault, id] = [vaultId, packageId].map(encodeURIComponent);
      const handle = `kestrune://vault/${vault}/context-package/${id}/manifest`;
      return { ...result, handle, artifactRef: MANIFEST };
    }
    return {
      ...result,
      handle: `context-package://${packageId}`,
      ...(delivery.includePromptPacket && { artifactRef: chunks[0]!.artifactRef }),
    };
  });
}
