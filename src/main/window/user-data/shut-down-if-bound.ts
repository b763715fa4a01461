import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ClearingDetails } from "./clearing-details.ts";

/** Lets a service release its database before the file goes. A failure does not keep the file from being deleted. */
export async function shutDownIfBound<Service>(
  {
    token,
    name,
    key,
  }: { readonly token: ServiceToken<Service>; readonly name: string; readonly key: string },
  details: ClearingDetails,
  shutDown: (service: Service) => void | Promise<void>,
): Promise<void> {
  const container = DIContainer.getInstance();
  details[`${key}Shutdown`] = false;
  if (!container.hasBinding(token)) {
    details[`${key}Note`] = `${name} not bound — nothing to shut down`;
    return;
  }
  try {
    await shutDown(container.resolve(token));
    details[`${key}Shutdown`] = true;
  } catch (error) {
    details[`${key}ShutdownError`] = messageOf(error);
  }
}
