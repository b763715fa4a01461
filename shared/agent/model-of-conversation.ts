import { filledTextOf, type PlainRecord } from "../values.ts";

// A conversation keeps as `_model` who was chosen for it, or else, with a mark beside it, who has answered last.

export const chosenModelOf = ({ _model, isModelUnchosen }: Readonly<PlainRecord>): string | undefined =>
  isModelUnchosen ? undefined : filledTextOf(_model);

export const unchosenModelOf = ({ _model, isModelUnchosen }: Readonly<PlainRecord>): string | undefined =>
  isModelUnchosen ? filledTextOf(_model) : undefined;

export const keepChosenModel = (_model: string | undefined): Readonly<PlainRecord> => ({
  _model,
  isModelUnchosen: undefined,
});

export const noteUnchosenModel = (_model: string): Readonly<PlainRecord> => ({
  _model,
  isModelUnchosen: true,
});
