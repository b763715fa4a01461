import { useQuery } from "@tanstack/react-query";
import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { QueryFamily } from "../../queries/query-family.ts";

/** What is known of the stored token for a service. Null when there is none. */
export const useToken = (service: string) =>
  useQuery({
    queryKey: [QueryFamily.TOKENS, service],
    queryFn: () => askOlder(SettingsLegacyIpcChannel.GET_TOKEN_METADATA, { service }),
  });
