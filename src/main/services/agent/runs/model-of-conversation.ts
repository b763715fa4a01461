import { filledTextOf } from "../../../../../shared/values.ts";
import type { ThreadMetadata } from "../memory/threads/agent-thread.ts";

// A conversation keeps as `_model` who was chosen for it, or else, with a mark beside it, who has answered last.

export const chosenModelOf = ({ _model, isModelUnchosen }: ThreadMetadata): string | undefined =>
  isModelUnchosen ? undefined : filledTextOf(_model);

export const unchosenModelOf = ({ _model, isModelUnchosen }: ThreadMetadata): string | undefined =>
  isModelUnchosen ? filledTextOf(_model) : undefined;

export const keepChosenModel = (_model: string | undefined): ThreadMetadata => ({
  _model,
  isModelUnchosen: undefined,
});

export const noteUnchosenModel = (_model: string): ThreadMetadata => ({ _model, isModelUnchosen: true });
