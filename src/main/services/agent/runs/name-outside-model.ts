/** As conversations keep a program outside that answers in them, with its model where that is known. */
export const nameOutsideModel = (instanceId: string, model: string | undefined): string =>
  ["external", instanceId, ...(model ? [model] : [])].join(":");
