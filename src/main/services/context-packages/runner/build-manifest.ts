import {
  type ContextPackageDeliveryResult,
  type ContextPackageManifest,
  ContextPackageManifestSchema,
} from "../../../../../shared/context-packages/package-manifest.ts";
import type {
  ContextPackageBudget,
  ContextPackageDelivery,
  ContextPackageProfile,
} from "../../../../../shared/context-packages/package-requests.ts";
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";
import type { ResolvedSourceSet } from "../../source-selection/resolved-source-set.ts";
import type { ChunkPlan } from "../chunks/chunk-projection-sources.ts";
import { findSourcesWithoutRoom } from "../chunks/find-sources-without-room.ts";

export const MANIFEST = "manifest.json";

/** What a package is to be made of. */
export interface ContextPackageJobRequest {
  readonly vaultId: string;
  readonly jobId: string;
  readonly selectors: readonly SourceSelector[];
  readonly profile: ContextPackageProfile;
  readonly budget: ContextPackageBudget;
  readonly deliveries: readonly ContextPackageDelivery[];
}

export interface ManifestParts {
  readonly request: ContextPackageJobRequest;
  readonly packageId: string;
  readonly createdAt: number;
  readonly finalizedAt: number;
  readonly sources: ResolvedSourceSet;
  readonly plan: ChunkPlan;
}

export function buildManifest({
  request,
  packageId,
  createdAt,
  finalizedAt,
  sources,
  plan,
}: ManifestParts): ContextPackageManifest {
  const { jobId, vaultId, selectors, profile, budget } = request;
  const { sourceInventory, sourceAccounting } = sources;
  // The schema puts the fields in their order, and leaves the texts of the chunks out.
  return ContextPackageManifestSchema.parse({
    ...{ packageId, jobId, vaultId, status: "succeeded" },
    createdAt: new Date(createdAt).toISOString(),
    finalizedAt: new Date(finalizedAt).toISOString(),
    ...{ selectors, sourceInventory, sourceAccounting },
    projection: {
      ...{ profile, tokenBudget: budget.tokenBudget, chunkCount: plan.chunks.length },
      ...{ tokenEstimate: plan.tokenEstimate, byteEstimate: plan.byteEstimate, lossiness: plan.lossiness },
      omittedSourceIds: findSourcesWithoutRoom(sources).map(({ sourceId }) => sourceId),
    },
    ...{ chunks: plan.chunks, citationMap: plan.citationMap },
    deliveryResults: buildDeliveryResults(request, packageId, plan),
    validation: { status: "valid", failures: [] },
    policy: {
      decisions: [
        { code: "context-package.source-scope", status: "allowed", count: sourceAccounting.included },
      ],
    },
    warnings: [...sources.warnings, ...plan.warnings],
  });
}

function buildDeliveryResults(
  { deliveries, vaultId }: ContextPackageJobRequest,
  packageId: string,
  { chunks }: ChunkPlan,
): ContextPackageDeliveryResult[] {
  return deliveries.map((delivery) => {
    const result = { packageId, mode: delivery.mode, status: "delivered" } as const;
    if (delivery.mode === "mcp-resource") {
      const [vault, id] = [vaultId, packageId].map(encodeURIComponent);
      const handle = `kestrune://vault/${vault}/context-package/${id}/manifest`;
      return { ...result, handle, artifactRef: MANIFEST };
    }
    return {
      ...{ ...result, handle: `context-package://${packageId}` },
      ...(delivery.includePromptPacket && { artifactRef: chunks[0]!.artifactRef }),
    };
  });
}
