import { formatCount } from "../formats/numbers.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";

interface RemovalConsentProps {
  /** How many blocks would go. */
  readonly count: number;
  /** How many the source has. */
  readonly total: number;
  readonly checked: boolean;
  readonly onChange: (checked: boolean) => void;
}

/** Has to be ticked before a source loses most of what it holds. */
export const RemovalConsent = ({ count, total, ...box }: RemovalConsentProps) => (
  <CheckboxField
    label={`Yes, take out ${formatCount(count)} of ${formatCount(total)}`}
    hint="That is most of what this source holds."
    {...box}
  />
);
