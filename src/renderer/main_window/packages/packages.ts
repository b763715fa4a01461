/*
 * Sends the requests about packages and keeps their list current. `askForPackages` turns a refused
 * outcome into a thrown error, so callers and React Query have a single way to fail. `usePackages`
 * builds on it and repeats its request only while a package is at work.
 */
import { useQuery } from "@tanstack/react-query";
import { CONTEXT_PACKAGES_ENTITY } from "../../../../shared/channels/context-packages.ts";
import type {
  ContextPackageListing,
  ContextPackageRefusal,
  ContextPackageSummary,
} from "../../../../shared/context-packages/package-results.ts";
import type { RendererInvocableActionId } from "../../../main/window/actions/renderer-invocable-action-ids.ts";
import { RequestError } from "../bridge/request-error.ts";
import { runAction } from "../bridge/run-action.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

export const MOST_LISTED = 100;
/**
 * Milliseconds between two requests for the list while a package is at work.
 */
const FOLLOWED_MS = 1000;

/**
 * Takes the end of each matching id, so `context.package.list` gives "list". Other ids become
 * `never` and drop out of the union, so a task without an invocable action doesn't compile.
 */
type TaskOf<Id> = Id extends `context.package.${infer Task}` ? Task : never;
type PackageTask = TaskOf<RendererInvocableActionId>;
/**
 * Keeps only the successful member of an outcome, so callers can read its fields without checking
 * `success`.
 */
type Done<Outcome> = Extract<Outcome, { readonly success: true }>;

/** What an action on packages refuses is an error here. */
export async function askForPackages<Outcome extends { readonly success: boolean }>(
  task: PackageTask,
  input: object,
  signal?: AbortSignal,
): Promise<Done<Outcome>> {
  const actionId = `context.package.${task}` as const;
  const outcome = await runAction<Done<Outcome> | ContextPackageRefusal>(actionId, { ...input }, signal);
  if (outcome.success) return outcome as Done<Outcome>;
  const { message = "", error } = outcome as ContextPackageRefusal;
  // A refusal without a message passes on an empty one; its `error` goes along for those who
  // explain it.
  throw new RequestError(actionId, message, error);
}

/**
 * Shared by the query and by what invalidates it after a deletion; the two must stay equal for the
 * list to refresh.
 */
export const keyOfPackages = (vaultId: string) => [QueryFamily.CONTENT, vaultId, CONTEXT_PACKAGES_ENTITY];

/** The latest packages of the vault, those at work among them. */
export function usePackages() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: keyOfPackages(vaultId),
    queryFn: async () =>
      (await askForPackages<ContextPackageListing>("list", { vaultId, limit: MOST_LISTED })).packages,
    // Before the first answer `data` is undefined and counts as empty, so polling doesn't start.
    // With one package running the list is asked for each second, and the first answer with none
    // at work ends that.
    refetchInterval: ({ state: { data = [] } }) => (data.some(isAtWork) ? FOLLOWED_MS : false),
  });
}

export const isAtWork = ({ status }: ContextPackageSummary): boolean =>
  status === "queued" || status === "running";

/**
 * Only a missing title is replaced; an empty one stays empty.
 */
export const nameOf = ({ title }: Pick<ContextPackageSummary, "title">): string =>
  title ?? "Package for an AI program";
