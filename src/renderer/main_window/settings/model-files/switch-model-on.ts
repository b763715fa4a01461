import { SettingsIpcChannel } from "../../../../../shared/channels/settings.ts";
import { ask } from "../../bridge/ask.ts";

/** Who chooses a model's file wants it to be used. */
export const switchModelOn = (userId: string, flag: string): Promise<unknown> =>
  ask(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag, value: true });
