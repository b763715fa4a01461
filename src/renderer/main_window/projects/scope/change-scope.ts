/*
 * Asks over the bridge which conversations a change of scope would open further, and has the
 * change written. Both functions take a ScopeChange and send the removed rules by their _id.
 * Asking comes first, because changeScope takes the consent to what was found as its last
 * argument.
 */
import { ProjectIpcChannel } from "../../../../../shared/channels/projects.ts";
import type {
  ChangeScopeRequest,
  DetectScopeWideningRequest,
  OfProject,
} from "../../../../../shared/projects/project-requests.ts";
import { ask } from "../../bridge/ask.ts";
import type { ScopeChange, ScopeDraft } from "./scope-draft.ts";
import { refetchScope } from "./use-scope.ts";

/** A conversation that could read more. */
export interface OpenedConversation {
  readonly id: string;
  /** Missing where it has none. */
  readonly title: string | undefined;
}

/** The conversations that a change lets read more. Each widening is tried by itself. */
export async function findOpenedConversations(
  project: OfProject,
  widenings: ScopeDraft,
  { removed }: ScopeChange,
): Promise<readonly OpenedConversation[]> {
  // Keyed by id, so a conversation that is reported for two widenings, or as both affected and
  // unlocked, is listed once.
  const found = new Map<string, OpenedConversation>();
  for (const rule of widenings) {
    const request: DetectScopeWideningRequest = {
      ...project,
      ...rule,
      withoutRuleIds: removed.map(({ _id }) => _id),
    };
    const { affectedThreadIds, unlockedThreadIds, threadTitles } = await ask(
      ProjectIpcChannel.DETECT_SCOPE_WIDENING,
      request,
    );
    for (const id of [...affectedThreadIds, ...unlockedThreadIds]) {
      found.set(id, { id, title: threadTitles?.[id] });
    }
  }
  return [...found.values()];
}

/** All of it or nothing. */
export async function changeScope(
  project: OfProject,
  { added, removed }: ScopeChange,
  hasAgreed = false,
): Promise<void> {
  // Spreading false adds no field, so the request carries a token only where hasAgreed is true.
  const request: ChangeScopeRequest = {
    ...project,
    added: [...added],
    removedRuleIds: removed.map(({ _id }) => _id),
    ...(hasAgreed && { confirmationToken: "agreed" }),
  };
  try {
    await ask(ProjectIpcChannel.CHANGE_SCOPE, request);
  } finally {
    // Also runs when the request fails, so the screen does not go on with rules that may be out of
    // date. Callers wait for this as well.
    await refetchScope(project.vaultId, project.projectId);
  }
}
