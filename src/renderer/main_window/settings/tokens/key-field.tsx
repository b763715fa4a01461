import { openAddress } from "../../content/links/open-address.ts";
import { TextField } from "../../primitives/field.tsx";

interface KeyFieldProps {
  /** "key", or what else the service calls it. */
  readonly word?: string;
  /** Whose it is. */
  readonly maker: string;
  /** Where users get it. */
  readonly page: string;
  readonly value: string;
  readonly placeholder?: string | undefined;
  /** What is wrong with it. */
  readonly error?: string | undefined;
  readonly onChange: (value: string) => void;
}

/** Takes the key of an outside service. */
export const KeyField = ({
  word = "key",
  maker,
  page,
  value,
  placeholder,
  error,
  onChange,
}: KeyFieldProps) => (
  <TextField
    label={`Your ${word} for ${maker}`}
    type="password"
    autoComplete="off"
    spellCheck={false}
    placeholder={placeholder}
    value={value}
    error={error ?? null}
    onChange={(event) => onChange(event.target.value)}
    hint={
      <>
        It is kept on this computer, and only {maker} gets it.{" "}
        <button
          type="button"
          className="text-text-link underline underline-offset-2"
          onClick={() => openAddress(page)}
        >
          Get a {word}
        </button>
      </>
    }
  />
);
