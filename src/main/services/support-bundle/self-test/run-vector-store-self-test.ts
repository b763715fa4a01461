import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../../core/platform/common-user-path.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { collectRuntimeArchitecture } from "../architecture/collect-runtime-architecture.ts";
import { collectSelfTestEnvironment } from "./collect-self-test-environment.ts";
import { tryInProcess } from "./try-in-process.ts";
import type { DatabaseTrial } from "./try-vector-database.ts";

export interface SelfTestOptions {
  readonly tryDatabase?: (folder: string) => Promise<DatabaseTrial>;
  readonly collectRuntimeArchitecture?: typeof collectRuntimeArchitecture;
  /** Where the scratch database is made. */
  readonly scratchRoot?: string;
  readonly logger?: NamedLogger;
}

export interface SelfTestReport extends DatabaseTrial {
  readonly ok: boolean;
  readonly summary: string;
  readonly ranAt: string;
  readonly runId: string;
  readonly env: Awaited<ReturnType<typeof collectSelfTestEnvironment>>;
}

/** Tries on this computer what the search by meaning needs of its vector database. */
export async function runVectorStoreSelfTest({
  tryDatabase = tryInProcess,
  collectRuntimeArchitecture: collectArchitecture = collectRuntimeArchitecture,
  scratchRoot = getCommonUserPath("temp"),
  logger = OTelLoggerFactory.getLogger("kestrune.features.support-bundle"),
}: SelfTestOptions = {}): Promise<SelfTestReport> {
  const runId = randomUUID();
  const folder = join(scratchRoot, `lancedb-selftest-${runId}`);
  const env = await collectSelfTestEnvironment(collectArchitecture);
  const { lancedb, steps } = await tryDatabase(folder);
  await rm(folder, { recursive: true, force: true }).catch((error) =>
    logger.warn("The scratch database of the self-test stays", { runId, error: messageOf(error) }),
  );

  const failed = steps.filter(({ ok }) => !ok).map(({ step }) => step);
  const ok = failed.length === 0;
  const summary = ok ? `all ${steps.length} steps passed` : `failed: ${failed.join(", ")}`;
  const { arch, processArch, nativeArch, isEmulated } = env;
  logger.info("LanceDB self-test finished", {
    ok,
    runId,
    summary,
    arch,
    processArch,
    nativeArch,
    isEmulated,
  });
  return { ok, summary, ranAt: new Date().toISOString(), runId, env, lancedb, steps };
}
