/*
 * Fetches the account and turns an answer without a user into an error. Whoever reads it through
 * `accountQuery` or `useAccount` can therefore count on `user`.
 */
import { queryOptions, useSuspenseQuery } from "@tanstack/react-query";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import type { User } from "../../../main/services/users/user.ts";
import type { Account as AnsweredAccount } from "../../../main/window/handlers/older-channels.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { QueryFamily } from "./query-family.ts";

export interface Account extends AnsweredAccount {
  readonly user: User;
}

async function fetchAccount(): Promise<Account> {
  const channel = SettingsLegacyIpcChannel.ACCOUNT_FETCH;
  const account = await ask(channel);
  // The presence of `status` marks a refusal; past this line the type is narrowed to the account.
  if ("status" in account) throw new RequestError(channel, account.message ?? "");
  const { user } = account;
  if (!user) throw new RequestError(channel, "No active user found");
  return { ...account, user };
}

export const accountQuery = queryOptions({ queryKey: [QueryFamily.ACCOUNT], queryFn: fetchAccount });

/**
 * Suspends until the account is there; a failed first fetch is thrown to the nearest error
 * boundary.
 */
export const useAccount = (): Account => useSuspenseQuery(accountQuery).data;
