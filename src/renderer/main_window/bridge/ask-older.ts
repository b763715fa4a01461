import { recordOf } from "../../../../shared/values.ts";
import type { Refused, StatusAnswer } from "../../../main/window/handlers/older-channels.ts";
import { askForOutcome, type StatusChannel } from "./ask.ts";
import type { OutcomeOf, RequestTo } from "./channels.ts";
import { RequestError } from "./request-error.ts";

type DataOf<Answer> = Extract<Exclude<Answer, Refused>, { readonly data: unknown }>["data"];

/** For the older channels whose answer says by its status whether it worked: what didn't is a `RequestError`. */
export async function askOlder<Channel extends StatusChannel>(
  channel: Channel,
  ...request: RequestTo<Channel>
): Promise<DataOf<OutcomeOf<Channel>>> {
  const answer = (await askForOutcome(channel, ...request)) as StatusAnswer<unknown>;
  const { status, message = "", data } = answer;
  if (status !== "error") return data as DataOf<OutcomeOf<Channel>>;
  const { error } = recordOf(data);
  throw new RequestError(channel, typeof error === "string" ? error : message, undefined, { ...answer });
}
