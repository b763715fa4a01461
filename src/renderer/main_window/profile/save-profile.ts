import { UserServiceIpcChannel } from "../../../../shared/channels/users.ts";
import type { UpdateUserProfileRequest } from "../../../main/services/users/user-service-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

/** Only what is given changes. */
export async function saveProfile(request: UpdateUserProfileRequest): Promise<void> {
  await ask(UserServiceIpcChannel.UPDATE_USER_PROFILE, request);
  await queryClient.invalidateQueries({ queryKey: [QueryFamily.ACCOUNT] });
}
