/*
 * Registers the answers to the project channels of the window. Changes go as whole requests to the
 * handlers, apart from the workspace layout. Several reads go straight to the service, with the
 * fields it needs taken out of the request. Whatever the handler or service returns becomes the
 * answer.
 */
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { ProjectHandlers } from "./project-handlers.ts";
import type { ProjectService } from "./project-service.ts";
import type { ProjectSubsystem } from "./project-subsystem.ts";

/** Lets the window work with projects. */
export function answerProjectRequests(
  subsystem: Pick<ProjectSubsystem, "onIpcEvent">,
  service: ProjectService,
  handlers: ProjectHandlers,
): void {
  const channels = ProjectIpcChannel;
  subsystem.onIpcEvent(channels.CREATE, (request) => handlers.handleCreateProject(request));
  subsystem.onIpcEvent(channels.LIST, (request) => handlers.handleListProjects(request));
  // A request names its project by guid or by projectId. The check looks for the key, not its
  // value, so a request that holds both goes by guid, and one that means projectId must leave the
  // key out.
  subsystem.onIpcEvent(channels.GET, (request) =>
    "guid" in request
      ? service.getProjectByGuid(request.vaultId, request.guid)
      : service.getProjectById(request.vaultId, request.projectId),
  );
  subsystem.onIpcEvent(channels.UPDATE, (request) => handlers.handleUpdateProject(request));
  // Bypasses the handlers, so whatever they do around a change doesn't happen for a layout.
  subsystem.onIpcEvent(channels.UPDATE_WORKSPACE_LAYOUT, ({ vaultId, projectId, layout }) =>
    service.updateWorkspaceLayout(vaultId, projectId, layout),
  );
  subsystem.onIpcEvent(channels.ARCHIVE, (request) => handlers.handleArchiveProject(request));
  subsystem.onIpcEvent(channels.UNARCHIVE, (request) => handlers.handleUnarchiveProject(request));
  subsystem.onIpcEvent(channels.DELETE, (request) => handlers.handleDeleteProject(request));

  subsystem.onIpcEvent(channels.ADD_MEMBER, (request) => handlers.handleAddMember(request));
  subsystem.onIpcEvent(channels.REMOVE_MEMBER, (request) => handlers.handleRemoveMember(request));
  // The service takes its arguments by position: first the vault, then the project, then what
  // narrows the request.
  subsystem.onIpcEvent(channels.LIST_MEMBERS, ({ vaultId, projectId, memberType }) =>
    service.getMembers(vaultId, projectId, memberType),
  );

  subsystem.onIpcEvent(channels.LIST_SCOPE_RULES, (request) => handlers.handleListScopeRules(request));
  subsystem.onIpcEvent(channels.ADD_SCOPE_RULE, (request) => handlers.handleAddScopeRule(request));
  subsystem.onIpcEvent(channels.UPDATE_SCOPE_RULE, (request) => handlers.handleUpdateScopeRule(request));
  subsystem.onIpcEvent(channels.REMOVE_SCOPE_RULE, (request) => handlers.handleRemoveScopeRule(request));
  subsystem.onIpcEvent(channels.CHANGE_SCOPE, (request) => handlers.handleChangeScope(request));
  subsystem.onIpcEvent(channels.GET_SCOPE_SUMMARY, ({ vaultId, projectId }) =>
    service.getScopeSummary(vaultId, projectId),
  );
  subsystem.onIpcEvent(channels.LIST_COVERED_ENTRIES, ({ vaultId, projectId }) =>
    service.listCoveredEntries(vaultId, projectId),
  );
  // The limit is passed on as it came; no default or upper bound is applied at this point.
  subsystem.onIpcEvent(channels.GET_SCOPE_PREVIEW, ({ vaultId, projectId, sampleLimit }) =>
    service.getProjectScopeManifestPreview(vaultId, projectId, sampleLimit),
  );
  subsystem.onIpcEvent(channels.DETECT_SCOPE_WIDENING, (request) => handlers.detectScopeWidening(request));

  // Reading the config needs only the service, while changing it below goes through the handlers.
  subsystem.onIpcEvent(channels.GET_AGENT_CONFIG, ({ vaultId, projectId }) =>
    service.getAgentConfig(vaultId, projectId),
  );
  subsystem.onIpcEvent(channels.UPDATE_AGENT_CONFIG, (request) => handlers.handleUpdateAgentConfig(request));
}
