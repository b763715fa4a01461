import { queryOptions, useSuspenseQuery } from "@tanstack/react-query";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import type { User } from "../../../main/services/users/user.ts";
import { ask } from "../bridge/ask.ts";
import { RequestError } from "../bridge/request-error.ts";
import { QueryFamily } from "./query-family.ts";

export interface Account {
  readonly user: User;
  /** The global settings, by key. */
  readonly settings: Readonly<Record<string, unknown>>;
  readonly version: string;
  /** Only an installed application can be replaced by a newer one. */
  readonly isPackaged: boolean;
  /** The operating system, as Node names it. */
  readonly osEnv: string;
}

async function fetchAccount(): Promise<Account> {
  const account = await ask<Account | { status: "error"; message: string }>(
    SettingsLegacyIpcChannel.ACCOUNT_FETCH,
  );
  if ("message" in account) throw new RequestError(SettingsLegacyIpcChannel.ACCOUNT_FETCH, account.message);
  return account;
}

export const accountQuery = queryOptions({ queryKey: [QueryFamily.ACCOUNT], queryFn: fetchAccount });

export const useAccount = (): Account => useSuspenseQuery(accountQuery).data;
