import type { ImportOption } from "../../../../shared/datasources/datasource-descriptor.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { changeDraft } from "./import-draft.ts";

export type ChosenOptions = Readonly<Record<string, boolean>>;

/** All settings that can be switched, as they were chosen. */
export const settingsOf = (
  options: readonly ImportOption[] = [],
  chosen: ChosenOptions = {},
): ChosenOptions =>
  Object.fromEntries(options.map(({ setting, isOnAtFirst }) => [setting, chosen[setting] ?? isOnAtFirst]));

export function ImportOptions({
  options,
  chosen,
}: {
  readonly options: readonly ImportOption[];
  readonly chosen: ChosenOptions;
}) {
  return options.map(({ setting, label, hint }) => (
    <CheckboxField
      key={setting}
      label={label}
      hint={hint}
      checked={chosen[setting] ?? false}
      onChange={(isOn) => changeDraft({ options: { ...chosen, [setting]: isOn } })}
    />
  ));
}
