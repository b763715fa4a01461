/*
 * Describes what can be asked of context packages as action definitions, each a thin wrapper
 * around one method of the service. The definitions differ in their schemas, surfaces and flags,
 * while packageAction adds what they share. A call passes through the vault check there first and
 * reaches the service only if that allows it, with the vault id already converted. Refusals come
 * back as ordinary results, so callers have to look at success instead of relying on a thrown
 * error.
 */
import type { ZodType } from "zod";
import type { SideEffectClass } from "../../../../shared/actions/action-capabilities.ts";
import {
  CancelContextPackageRequestSchema,
  DeleteContextPackageRequestSchema,
  GenerateContextPackageRequestSchema,
  ListContextPackagesRequestSchema,
  OfContextPackageSchema,
  PreviewContextPackageRequestSchema,
  ReadContextPackageArtifactRequestSchema,
} from "../../../../shared/context-packages/package-requests.ts";
import {
  CanceledContextPackageSchema,
  ContextPackageListingSchema,
  type ContextPackageRefusal,
  DeletedContextPackageSchema,
  FoundContextPackageSchema,
  LocatedContextPackageSchema,
  PreviewedContextPackageSchema,
  QueuedContextPackageSchema,
  ReadContextPackageArtifactSchema,
  ReadContextPackageManifestSchema,
} from "../../../../shared/context-packages/package-results.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { defineAction } from "../action-registry/define-action.ts";
import type { ContextPackageService } from "./context-package-service.ts";

/**
 * What a single definition has to say for itself. The domain and execute are left out because
 * packageAction supplies them, and run takes the place of execute so that no definition can go
 * around the vault check.
 */
interface PackageAction<Input, Output>
  extends Omit<ActionDefinition<Input, Output>, "domain" | "execute" | "outputSchema" | "replacesText"> {
  /**
   * The template type makes an id outside this prefix a compile error.
   */
  readonly id: `context.package.${string}`;
  /**
   * Has to accept a refusal besides the proper output, since packageAction may answer with one
   * before run is ever called.
   */
  readonly outputSchema: ZodType<Output | ContextPackageRefusal>;
  /**
   * NoInfer leaves the schema alone to decide what Output is. A run that returns something else is
   * then a type error here, instead of quietly widening Output to fit.
   */
  run(input: Input, invocation: ActionInvocationContext): Promise<NoInfer<Output> | ContextPackageRefusal>;
}

/** They keep to what their callers may read themselves. */
const READ = { sideEffectClass: "read", idempotent: true, dataScope: { kind: "custom" } } as const;

/** What the window does with packages. Programs outside only read those that were made for them. */
export function createContextPackageActions(service: ContextPackageService): ActionDefinition[] {
  // The order has no effect on access: the window's actions, spread in first, go through
  // packageAction like the rest.
  return [
    ...createWindowActions(service),
    packageAction({
      ...READ,
      id: "context.package.preview",
      name: "Preview Context Package",
      description: "Dry-run context package source resolution and accounting without writing artifacts.",
      surfaces: ["in-app"],
      inputSchema: PreviewContextPackageRequestSchema,
      outputSchema: PreviewedContextPackageSchema,
      tags: ["context-package", "preview", "read"],
      run: (request, invocation) => service.preview(request, invocation),
    }),
    packageAction({
      id: "context.package.generate",
      name: "Generate Context Package",
      description: "Start a vault-scoped context package generation job for selected sources.",
      surfaces: ["in-app"],
      inputSchema: GenerateContextPackageRequestSchema,
      outputSchema: QueuedContextPackageSchema,
      sideEffectClass: "write",
      idempotent: false,
      longRunning: true,
      concurrencyPolicy: "parallel",
      hitl: { agent: "required" },
      tags: ["context-package", "generate", "write"],
      // Declared as not idempotent, so a repeated call counts as a new request and not as a
      // harmless retry. The answer has the queued shape, not that of a finished package;
      // context.package.get and context.package.list are there to follow the job.
      run: (request, invocation) => service.generate(request, invocation),
    }),
    packageAction({
      ...READ,
      id: "context.package.get",
      name: "Get Context Package",
      description: "Read one context package job or package summary.",
      surfaces: ["in-app"],
      inputSchema: OfContextPackageSchema,
      outputSchema: FoundContextPackageSchema,
      tags: ["context-package", "status", "read"],
      run: (request, invocation) => service.get(request, invocation),
    }),
    packageAction({
      ...READ,
      id: "context.package.list",
      name: "List Context Packages",
      description: "List recent context package jobs for a vault.",
      surfaces: ["in-app"],
      inputSchema: ListContextPackagesRequestSchema,
      outputSchema: ContextPackageListingSchema,
      tags: ["context-package", "list", "read"],
      run: (request, invocation) => service.list(request, invocation),
    }),
    packageAction({
      id: "context.package.cancel",
      name: "Cancel Context Package",
      description: "Request cancellation for a running context package job.",
      surfaces: ["in-app"],
      inputSchema: CancelContextPackageRequestSchema,
      outputSchema: CanceledContextPackageSchema,
      sideEffectClass: "write",
      idempotent: true,
      tags: ["context-package", "cancel", "write"],
      // Unlike generating and deleting, this asks for no human approval when an agent calls, and
      // it may be repeated.
      run: (request, invocation) => service.cancel(request, invocation),
    }),
    packageAction({
      ...READ,
      id: "context.package.readArtifact",
      name: "Read Context Package Artifact",
      description: "Read a content-bearing context package chunk by manifest artifact reference or chunk ID.",
      surfaces: ["internal", "mcp"],
      inputSchema: ReadContextPackageArtifactRequestSchema,
      outputSchema: ReadContextPackageArtifactSchema,
      tags: ["context-package", "artifact", "read"],
      // Shares its service method with context.package.readText. The two ids exist because
      // surfaces belong to a definition: this one is for internal callers and MCP, the other for
      // the window. A change to service.readArtifact reaches both.
      run: (request, invocation) => service.readArtifact(request, invocation),
    }),
    packageAction({
      ...READ,
      id: "context.package.readManifest",
      name: "Read Context Package Manifest",
      description: "Read the safe manifest projection for a context package.",
      surfaces: ["in-app", "mcp"],
      inputSchema: OfContextPackageSchema,
      outputSchema: ReadContextPackageManifestSchema,
      tags: ["context-package", "manifest", "read"],
      // The one definition open to both the window and MCP, so its output has to suit either.
      run: (request, invocation) => service.readManifest(request, invocation),
    }),
  ];
}

/** What people do with a package that is done. */
function createWindowActions(service: ContextPackageService): ActionDefinition[] {
  return [
    packageAction({
      ...READ,
      id: "context.package.readText",
      name: "Read Context Package Text",
      description: "Read a part of a package to show or copy it.",
      surfaces: ["in-app"],
      inputSchema: ReadContextPackageArtifactRequestSchema,
      outputSchema: ReadContextPackageArtifactSchema,
      tags: ["context-package", "artifact", "read"],
      // The same request and result schemas as context.package.readArtifact, offered in the app
      // only.
      run: (request, invocation) => service.readArtifact(request, invocation),
    }),
    packageAction({
      ...READ,
      id: "context.package.locate",
      name: "Locate Context Package",
      description: "Find the folder of a package.",
      surfaces: ["in-app"],
      inputSchema: OfContextPackageSchema,
      outputSchema: LocatedContextPackageSchema,
      tags: ["context-package", "read"],
      run: (request, invocation) => service.locate(request, invocation),
    }),
    packageAction({
      id: "context.package.delete",
      name: "Delete Context Package",
      description: "Delete a package with its files. The sources stay as they are.",
      surfaces: ["in-app"],
      inputSchema: DeleteContextPackageRequestSchema,
      outputSchema: DeletedContextPackageSchema,
      sideEffectClass: "write",
      idempotent: true,
      hitl: { agent: "required" },
      tags: ["context-package", "delete", "write"],
      // Marked idempotent, so asking twice is allowed, yet an agent needs a person's approval for
      // it.
      run: (request, invocation) => service.delete(request, invocation),
    }),
  ];
}

/** Each names its vault, and refuses whoever may not enter that. The assistant gets none of them as a tool. */
function packageAction<Input extends { readonly vaultId: string }, Output>({
  run,
  ...definition
}: PackageAction<Input, Output>): ActionDefinition {
  // The shared fields follow the spread, so a definition that brought its own trustLevel or
  // agentExposable would be overruled by them.
  return defineAction<Input, Output | ContextPackageRefusal, "context", true, SideEffectClass>({
    ...definition,
    domain: "context",
    trustLevel: "sandboxed",
    agentExposable: false,
    vaultScoped: true,
    execute: async (input, invocation) => {
      // Converted once, before the check, and put back into the input below. The id that was
      // checked is therefore the very one the service works with.
      const vaultId = toVaultId(input.vaultId);
      const { allowed } = checkActionVaultAccess(vaultId, invocation);
      // On refusal run isn't called at all, so the service does no work for a vault the caller may
      // not enter.
      return allowed
        ? run({ ...input, vaultId }, invocation)
        : { success: false, error: "vault-access-denied" };
    },
  });
}
