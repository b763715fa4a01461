import { Turns } from "../../../libs/turns.ts";
import type { LocalUtilityResult } from "./local-utility-result.ts";
import type { LocalUtilityService } from "./local-utility-service.ts";
import type { LocalUtilityRequest } from "./utility-request.ts";

/** By the files of the models. Whoever asks, they write on the same thread. */
const turns = new Turns();

/**
 * Has a small model write once it has done all that it was asked for before, by anybody in the application. The time that a
 * request may take begins then. Fails with the signal's reason when that fires before.
 */
export function generateInTurn(
  modelPath: string,
  service: Pick<LocalUtilityService, "generate">,
  request: LocalUtilityRequest,
): Promise<LocalUtilityResult> {
  return turns.run(modelPath, () => service.generate(request), request.resourceLimits?.abortSignal);
}
