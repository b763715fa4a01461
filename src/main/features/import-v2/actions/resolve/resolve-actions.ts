import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type {
  ActionDefinition,
  ActionInvocationContext,
} from "../../../../services/action-registry/action-definition.ts";
import {
  FilePartSchema,
  findRestOfFile,
  projectResolvedBytes,
} from "../../../../services/agent/receipts/project-resolved-bytes.ts";
import type { BlockLocator } from "./block-locator.ts";
import type { LocatedTarget } from "./located-target.ts";
import { readPartForModel } from "./read-part-for-model.ts";
import { type ResolveAudit, ResolveInvocation } from "./resolve-invocation.ts";
import type { ResolvedBytes, ResolvedPath, ResolveRefusal } from "./resolve-result.ts";
import type { ResourceLocator } from "./resource-locator.ts";
import type { ResourceSchemeStrategy } from "./resource-scheme-strategy.ts";
import { ResourceTooLargeError } from "./resource-too-large-error.ts";
import type { SystemSchemeStrategy } from "./system-scheme-strategy.ts";

export interface ResolveServices extends ResolveAudit {
  readonly blockLocator: Pick<BlockLocator, "locate">;
  readonly resourceLocator: Pick<ResourceLocator, "locate">;
  readonly systemStrategy: Pick<SystemSchemeStrategy, "resolve" | "resolvePath">;
  readonly resourceStrategy: Pick<ResourceSchemeStrategy, "resolve" | "resolvePath">;
}

const WarningsSchema = z.array(z.enum(["STALE_CONTENT", "HASH_NOT_AVAILABLE"])).readonly();
const BytesSchema = z.object({
  bytes: z.custom<Uint8Array>((value) => value instanceof Uint8Array),
  forModel: FilePartSchema.optional(),
  /** The beginning of the SHA-256 of the bytes, for agents. */
  contentHashPrefix: z.string(),
  byteCount: z.int(),
  staleContent: z.boolean(),
  warnings: WarningsSchema,
});
const SourceSchema = z.enum(["filesystem", "resource"]);

const OFFSET = z
  .int()
  .nonnegative()
  .optional()
  .describe("From which character on, to read on in a long text");
const BlockRequestSchema = z.object({ blockId: z.string().min(1) });
const FileRequestSchema = BlockRequestSchema.extend({ offset: OFFSET });
const ResourceRequestSchema = z.object({
  resourceUri: z.string().startsWith("res://"),
  datastoreId: z.int(),
  offset: OFFSET,
});
const ResolvedFileSchema = BytesSchema.extend({ source: SourceSchema });
const ResolvedFilePathSchema = z.object({
  absolutePath: z.string(),
  isDirectory: z.boolean(),
  source: SourceSchema,
});

type BlockRequest = z.infer<typeof BlockRequestSchema>;
type FileRequest = z.infer<typeof FileRequestSchema>;
type ResourceRequest = z.infer<typeof ResourceRequestSchema>;
type ResolvedFile = z.infer<typeof ResolvedFileSchema>;
type ResolvedFilePath = z.infer<typeof ResolvedFilePathSchema>;
type ResolvedResourceBytes = z.infer<typeof BytesSchema>;

const CAPABILITIES = {
  ...MCP_READ_PRESET,
  vaultScoped: true,
  requiresApproval: false,
  dataScope: { kind: "custom", needsScope: true },
} as const;
const BLOCK_TAGS = ["block", "resolve", "audit", "r41", "read", "filesystem", "resource"];

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");

export function buildResolveFileAction(
  loadServices: () => Promise<ResolveServices>,
): ActionDefinition<FileRequest, ResolvedFile> {
  const id = "block.resolveFile";
  return {
    ...CAPABILITIES,
    id,
    name: "Resolve Block File",
    description:
      "Return the content of the file that a block stands for, or that a message or note has, such as ![[bill.pdf]]. " +
      "Of PDFs and Office documents, it is their text. " +
      "Each call is recorded for audit.",
    forPeople: { name: "Read an entry’s file" },
    domain: "block",
    tags: BLOCK_TAGS,
    inputSchema: FileRequestSchema,
    outputSchema: ResolvedFileSchema,
    forModels: {
      project: (file) => projectResolvedBytes(file, "filesystem"),
      readAs: "structuredContent",
      findRest: findRestOfFile,
    },
    async execute(input, invocation) {
      const services = await loadServices();
      const call = new ResolveInvocation({ actionId: id, input, payload: "bytes" }, invocation, services);
      const target = await locateBlock(id, input, { call, invocation, services });
      const { ctx } = invocation;
      const result = await refuseLargeFiles(id, invocation, () =>
        target.scheme === "system"
          ? services.systemStrategy.resolve(target, ctx, call.request)
          : services.resourceStrategy.resolve(target, ctx, call.request),
      );
      const file = await accept(call, result);
      const output = { ...describeBytes(file), source: file.source };
      await call.recordRelease({ data: withoutContent(output), auditFields: auditBytes(file) });
      const request = { tool: id, target: `blockId ${input.blockId}`, offset: input.offset };
      return { ...output, ...(await readPartForModel(file, request, invocation)) };
    },
    sanitizeOutputForReceipt: withoutContent,
  };
}

export function buildResolveFilePathAction(
  loadServices: () => Promise<ResolveServices>,
): ActionDefinition<BlockRequest, ResolvedFilePath> {
  const id = "block.resolveFilePath";
  return {
    ...CAPABILITIES,
    id,
    name: "Resolve Block File Path",
    description:
      "Return where the file or folder that a block stands for lies on the disk, without reading it. " +
      "Each call is recorded for audit.",
    forPeople: { name: "Find an entry’s file on the disk" },
    domain: "block",
    tags: [...BLOCK_TAGS, "path"],
    inputSchema: BlockRequestSchema,
    outputSchema: ResolvedFilePathSchema,
    async execute(input, invocation) {
      const services = await loadServices();
      const call = new ResolveInvocation({ actionId: id, input, payload: "path" }, invocation, services);
      const target = await locateBlock(id, input, { call, invocation, services });
      const { ctx } = invocation;
      const result = await (target.scheme === "system"
        ? services.systemStrategy.resolvePath(target, ctx, call.request)
        : services.resourceStrategy.resolvePath(target, ctx, call.request));
      const { absolutePath, isDirectory, source, receipt } = await accept(call, result);
      const { staleContent } = receipt;
      await call.recordRelease({
        data: { source, isDirectory },
        auditFields: { byteCount: 0, targetPath: absolutePath, staleContent },
      });
      return { absolutePath, isDirectory, source };
    },
    sanitizeOutputForReceipt: ({ source, isDirectory }) => ({ source, isDirectory }),
  };
}

export function buildResolveResourceBytesAction(
  loadServices: () => Promise<ResolveServices>,
): ActionDefinition<ResourceRequest, ResolvedResourceBytes> {
  const id = "resource.resolveBytes";
  return {
    ...CAPABILITIES,
    id,
    name: "Resolve Resource Bytes",
    description:
      "Return the content of a file that an import has stored in a datastore, of PDFs and Office documents their " +
      "text. Each call is recorded for audit.",
    forPeople: { name: "Read a stored file" },
    domain: "resource",
    tags: ["resource", "resolve", "audit", "r41", "read", "bytes"],
    inputSchema: ResourceRequestSchema,
    outputSchema: BytesSchema,
    forModels: {
      project: (file) => projectResolvedBytes(file, "resource"),
      readAs: "structuredContent",
      findRest: findRestOfFile,
    },
    async execute(input, invocation) {
      const services = await loadServices();
      const call = new ResolveInvocation({ actionId: id, input, payload: "bytes" }, invocation, services);
      await call.applyResolveRateLimit();
      const target = await services.resourceLocator.locate(input, invocation);
      if (!target) {
        const { executionId: invocationId, surface } = invocation;
        const { datastoreId } = input;
        logger.debug(`${id} — resource not located`, { invocationId, datastoreId, surface });
        return call.refuseResolve({ reason: "RESOURCE_NOT_FOUND", gate: "resource-not-located" });
      }
      const result = await refuseLargeFiles(id, invocation, () =>
        services.resourceStrategy.resolve(target, invocation.ctx, call.request),
      );
      const file = await accept(call, result);
      const output = describeBytes(file);
      await call.recordRelease({ data: withoutContent(output), auditFields: auditBytes(file) });
      const { resourceUri, datastoreId, offset } = input;
      const request = { tool: id, target: `resourceUri ${resourceUri}, datastoreId ${datastoreId}`, offset };
      return { ...output, ...(await readPartForModel(file, request, invocation)) };
    },
    sanitizeOutputForReceipt: withoutContent,
  };
}

interface BlockCall {
  readonly call: ResolveInvocation;
  readonly invocation: ActionInvocationContext;
  readonly services: ResolveServices;
}

async function locateBlock(
  actionId: string,
  { blockId }: BlockRequest,
  { call, invocation, services }: BlockCall,
): Promise<LocatedTarget> {
  await call.applyResolveRateLimit();
  const target = await services.blockLocator.locate(blockId, invocation);
  if (target) return target;
  const { executionId: invocationId, surface } = invocation;
  logger.debug(`${actionId} — block not located`, { invocationId, blockId, surface });
  const detail = `block ${blockId} not located`;
  return call.refuseResolve({ reason: "OUT_OF_SCOPE", gate: "block-not-found", detail });
}

async function accept<Result extends ResolvedBytes | ResolvedPath>(
  call: ResolveInvocation,
  result: Result | ResolveRefusal,
): Promise<Result> {
  if (result.kind === "ok") return result;
  const { reason, message: detail } = result;
  return call.refuseResolve({ reason, detail });
}

async function refuseLargeFiles<Result>(
  actionId: string,
  { executionId: invocationId, surface }: ActionInvocationContext,
  resolve: () => Promise<Result>,
): Promise<Result> {
  try {
    return await resolve();
  } catch (error) {
    if (error instanceof ResourceTooLargeError) {
      const { byteCount, maxResolveBytes } = error;
      const message = `${actionId} — resource exceeds max resolvable size; refused`;
      logger.warn(message, { invocationId, byteCount, maxResolveBytes, surface });
    }
    throw error;
  }
}

function describeBytes({
  bytes,
  contentHashPrefix,
  warnings,
  receipt,
}: ResolvedBytes): ResolvedResourceBytes {
  const { staleContent } = receipt;
  return { bytes, contentHashPrefix, byteCount: bytes.byteLength, staleContent, warnings };
}

function auditBytes({ bytes, contentHashPrefix, receipt }: ResolvedBytes) {
  const { targetPath, staleContent } = receipt;
  return {
    byteCount: bytes.byteLength,
    contentHashPrefix: contentHashPrefix || undefined,
    targetPath,
    staleContent,
  };
}

function withoutContent<Output extends ResolvedResourceBytes>({
  bytes: _bytes,
  forModel: _text,
  ...output
}: Output): Omit<Output, "bytes" | "forModel"> {
  return output;
}
