/*
 * Lists the subsystems that are started late, each as a name, a function that creates it and
 * mostly a token. Loading this module creates none of them: every lookup of a service sits inside
 * a function, so it happens when the line's create is called. By then the databases, the context
 * service, the file system and whatever else a line resolves must be bound. What a line needs even
 * later, such as the agent or the list of vaults, is passed on as a function. The order of the
 * lines counts for the last one, which has to follow those it builds on.
 */
import { join } from "node:path";
import { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { parseEnvBoolean } from "../../core/platform/environment-switches.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { ImportActions } from "../../features/import-v2/actions/import-actions.ts";
import type { AgentSubSystem } from "../../services/agent/agent-subsystem.ts";
import { ArchiveSubsystem } from "../../services/archive/archive-subsystem.ts";
import { CollectionSubsystem } from "../../services/collections/collection-subsystem.ts";
import { ContextPackageSubsystem } from "../../services/context-packages/context-package-subsystem.ts";
import { ExportV2Subsystem } from "../../services/export/export-v2-subsystem.ts";
import { ExternalAgentRuntimeSubsystem } from "../../services/external-agent/external-agent-runtime-subsystem.ts";
import { FidelityAnalysisSubsystem } from "../../services/fidelity/fidelity-analysis-subsystem.ts";
import { createGraphSubsystem } from "../../services/graph/create-graph-subsystem.ts";
import { InboxSubsystem } from "../../services/inbox/inbox-subsystem.ts";
import { LinkPreviewSubsystem } from "../../services/link-previews/link-preview-subsystem.ts";
import { readTestServerPolicy } from "../../services/link-previews/policy/read-test-server-policy.ts";
import { LocalUtilitySubsystem } from "../../services/local-models/utility/local-utility-subsystem.ts";
import { MCPBridgeSubsystem } from "../../services/mcp-bridge/mcp-bridge-subsystem.ts";
import { createModelCatalogSubsystem } from "../../services/model-catalog/create-model-catalog-subsystem.ts";
import { OAuthService } from "../../services/oauth/oauth-service.ts";
import { ThreadObservabilitySubsystem } from "../../services/observability/thread-observability-subsystem.ts";
import { ProjectSubsystem } from "../../services/projects/project-subsystem.ts";
import { ShellSubsystem } from "../../services/shell/shell-subsystem.ts";
import { SourceDiscoverySubsystem } from "../../services/source-discovery/source-discovery-subsystem.ts";
import { SupportBundleSubsystem } from "../../services/support-bundle/support-bundle-subsystem.ts";
import { createTerminalSubsystem } from "../../services/terminal/create-terminal-subsystem.ts";
import { getCommonPath } from "../../window/files/common-path.ts";
import { getMigrationReadinessBarrier } from "../migration/migration-readiness-barrier.ts";
import { createAutoUpdateSubsystem } from "./create-auto-update-subsystem.ts";
import type { SubsystemLine } from "./subsystem-line.ts";

/**
 * Taken once for the whole list, and also handed to the factories that look up their own services.
 */
const container = DIContainer.getInstance();
/**
 * Bound to the container, because a method taken off its object would lose its `this`.
 */
const resolve = container.resolve.bind(container);
/**
 * A function and not a value: the bus need not be bound yet when this module is loaded, only when
 * a line is created.
 */
const bus = () => resolve(ServiceTokens.CentralEventBus);

/** Those that the first window appears without: they are loaded and started once its page runs. */
export const LATER_SUBSYSTEMS: readonly SubsystemLine[] = [
  {
    name: "ImportActions",
    needs: ServiceTokens.ImportV2Subsystem,
    // The token in `needs` is the one resolved here, so a change to one has to be made to the
    // other.
    create: () => new ImportActions(resolve(ServiceTokens.ImportV2Subsystem)),
  },
  { name: "OAuthService", create: () => new OAuthService(bus(), resolve(ServiceTokens.SecretStore)) },
  { name: "ShellSubsystem", token: ServiceTokens.ShellSubsystem, create: () => new ShellSubsystem(bus()) },
  {
    name: "ArchiveSubsystem",
    token: ServiceTokens.ArchiveSubsystem,
    create: () => new ArchiveSubsystem(bus()),
  },
  {
    name: "ProjectSubsystem",
    token: ServiceTokens.ProjectSubsystem,
    create: () => {
      // Only the context service is taken out of the bound infrastructure, as in the other lines
      // that use it.
      const { contextService } = resolve(ServiceTokens.ContextInfra);
      return new ProjectSubsystem(bus(), { contextService, dbInfra: resolve(ServiceTokens.DatabaseInfra) });
    },
  },
  {
    name: "CollectionSubsystem",
    token: ServiceTokens.CollectionSubsystem,
    // Besides the infrastructure this takes the readers of the data grid subsystem, which must
    // therefore be bound first. The folder is built from the user's data folder: with "/data/app"
    // it is "/data/app/config/unfinished-folders".
    create: () =>
      new CollectionSubsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        dbInfra: resolve(ServiceTokens.DatabaseInfra),
        readers: resolve(ServiceTokens.DataGridQuerySubsystem).readers,
        appVersion: getPlatformShell().application.version,
        unfinishedFolders: join(
          getPlatformShell().application.getPath("userData"),
          "config",
          "unfinished-folders",
        ),
      }),
  },
  {
    name: "ContextPackageSubsystem",
    token: ServiceTokens.ContextPackageSubsystem,
    create: () =>
      new ContextPackageSubsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        dbInfra: resolve(ServiceTokens.DatabaseInfra),
      }),
  },
  {
    name: "ExportV2Subsystem",
    token: ServiceTokens.ExportV2Subsystem,
    // Reaches into the datastore, data grid and scheduler subsystems, so all three must be bound
    // before this line is created. The two functions among its options are different: they look up
    // their service when they are called.
    create: () =>
      new ExportV2Subsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        dbInfra: resolve(ServiceTokens.DatabaseInfra),
        datastores: resolve(ServiceTokens.DatastoreSubsystem).service,
        readers: resolve(ServiceTokens.DataGridQuerySubsystem).readers,
        scheduler: resolve(ServiceTokens.SchedulerSubsystem),
        // Asks anew at each call, so that vaults added since the creation can be counted in.
        listVaultIds: () => resolve(ServiceTokens.FileSystemInfra).vaultService.getVaultIds(),
        // Passing the wait on as a function keeps the creation itself from being held up by the
        // migration.
        whenVaultsReady: () => getMigrationReadinessBarrier().whenReady(),
        appVersion: getPlatformShell().application.version,
      }),
  },
  {
    name: "FidelityAnalysisSubsystem",
    token: ServiceTokens.FidelityAnalysisSubsystem,
    create: () => {
      // Taken once at creation, unlike in the export line above: a file system bound anew later
      // would not reach this subsystem.
      const { vaultService } = resolve(ServiceTokens.FileSystemInfra);
      return new FidelityAnalysisSubsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        dbInfra: resolve(ServiceTokens.DatabaseInfra),
        datastores: resolve(ServiceTokens.DatastoreSubsystem).service,
        // Wrapped in a function so that the method is still called on its service.
        resolveVaultDataPath: (vaultId) => vaultService.getVaultDataPath(vaultId),
      });
    },
  },
  {
    name: "InboxSubsystem",
    token: ServiceTokens.InboxSubsystem,
    create: () =>
      new InboxSubsystem(bus(), {
        // The inbox can be created before the migration is done and decides itself when to wait
        // for it. Its staging folder lies next to the other working folders: "/data/app" gives
        // "/data/app/config/inbox-staging".
        waitForBootReady: () => getMigrationReadinessBarrier().whenReady(),
        stagingRootBase: join(getPlatformShell().application.getPath("userData"), "config", "inbox-staging"),
      }),
  },
  {
    name: "LocalUtilitySubsystem",
    token: ServiceTokens.UtilityModelInspector,
    // The token is not named after the class here: whoever looks for this subsystem by its own
    // name will not find the line's token, UtilityModelInspector.
    create: () => new LocalUtilitySubsystem(bus(), resolve(ServiceTokens.DatabaseInfra)),
  },
  {
    name: "ModelCatalogSubsystem",
    token: ServiceTokens.ModelCatalogSubsystem,
    // The factory gets the container itself, so what it resolves from there does not show in this
    // list.
    create: () => createModelCatalogSubsystem(container),
  },
  {
    name: "LinkPreviewSubsystem",
    token: ServiceTokens.LinkPreviewSubsystem,
    create: () => {
      // The policy is read when the line is created and given to the constructor, whereas the
      // other dependencies follow through setters.
      const policy = readTestServerPolicy(getPlatformShell().application);
      const previews = new LinkPreviewSubsystem(bus(), { policy });
      // All three setters run before the subsystem is returned, so whoever gets it from here never
      // holds one without them. A new dependency of this kind belongs before the return as well.
      previews.setContextService(resolve(ServiceTokens.ContextInfra).contextService);
      previews.setDbInfra(resolve(ServiceTokens.DatabaseInfra));
      previews.setFileSystemInfra(resolve(ServiceTokens.FileSystemInfra));
      return previews;
    },
  },
  {
    name: "GraphSubsystem",
    token: ServiceTokens.GraphSubsystem,
    // The same variable with the same default, false, decides in registerAugmentationSubsystem
    // whether the graph operation is added. The two must stay alike, or the graph subsystem and
    // the operation would disagree about whether graphs are wanted.
    create: () =>
      createGraphSubsystem(container, parseEnvBoolean(process.env.KESTRUNE_GRAPH_PROJECTION_ENABLED, false)),
  },
  {
    name: "ThreadObservabilitySubsystem",
    token: ServiceTokens.ThreadObservabilitySubsystem,
    create: () => new ThreadObservabilitySubsystem(bus()),
  },
  {
    name: "SourceDiscoverySubsystem",
    needs: ServiceTokens.ImportV2Subsystem,
    // Works on the import subsystem that `needs` names, and also on the datastores, which must be
    // bound although `needs` does not mention them.
    create: () =>
      new SourceDiscoverySubsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        dbInfra: resolve(ServiceTokens.DatabaseInfra),
        datastores: resolve(ServiceTokens.DatastoreSubsystem).service,
        imports: resolve(ServiceTokens.ImportV2Subsystem),
      }),
  },
  {
    name: "AutoUpdateSubsystem",
    token: ServiceTokens.AutoUpdateSubsystem,
    create: () => createAutoUpdateSubsystem(container),
  },
  {
    name: "KestruneTerminalSubsystem",
    token: ServiceTokens.KestruneTerminalSubsystem,
    create: () => createTerminalSubsystem(container),
  },
  {
    name: "SupportBundleSubsystem",
    token: ServiceTokens.SupportBundleSubsystem,
    // The file system is optional here: findService with `?.` gives undefined where the others
    // would insist on the binding, so a support bundle can still be had when the file system did
    // not come up.
    create: () => new SupportBundleSubsystem(bus(), findService(ServiceTokens.FileSystemInfra)?.vaultService),
  },
  {
    name: "ExternalAgentRuntimeSubsystem",
    token: ServiceTokens.ExternalAgentRuntimeSubsystem,
    // The secret store and the action registry are resolved at once, the agent only on demand.
    create: () =>
      new ExternalAgentRuntimeSubsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        secretStore: resolve(ServiceTokens.SecretStore),
        actions: resolve(ServiceTokens.ActionRegistry),
        // Looked up at each call, so the agent may be bound after this line is created. The cast
        // is not checked at run time: whatever is bound to the token is taken for an
        // AgentSubSystem.
        getAgent: () => resolve(ServiceTokens.AgentService) as AgentSubSystem,
      }),
  },
  // After those whose actions it offers.
  {
    name: "MCPBridgeSubsystem",
    token: ServiceTokens.MCPBridgeSubsystem,
    // Takes the application from the shell once and uses it twice, as a dependency and for the
    // folder of the user's data.
    create: () => {
      const { application } = getPlatformShell();
      return new MCPBridgeSubsystem(bus(), {
        contextService: resolve(ServiceTokens.ContextInfra).contextService,
        dbInfra: resolve(ServiceTokens.DatabaseInfra),
        application,
        userDataFolder: application.getPath("userData"),
        resourceFolder: getCommonPath("extraResources"),
      });
    },
  },
];
