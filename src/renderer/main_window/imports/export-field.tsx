import { Button } from "../primitives/button.tsx";
import { TextField } from "../primitives/field.tsx";

interface ExportFieldProps {
  readonly path: string;
  readonly error: string | null;
  readonly isChoosing: boolean;
  readonly onChoose: () => void;
  readonly onChange: (path: string) => void;
}

/** A folder from the system's dialog, or any path that is typed. */
export const ExportField = ({ path, error, isChoosing, onChoose, onChange }: ExportFieldProps) => (
  <div className="flex items-start gap-2">
    <TextField
      label="Unpacked export"
      placeholder="Choose its folder, or enter its path"
      value={path}
      error={error}
      spellCheck={false}
      autoComplete="off"
      autoFocus
      onChange={(event) => onChange(event.target.value)}
      className="min-w-0 flex-1"
    />
    <Button kind={path ? "normal" : "primary"} busy={isChoosing} onClick={onChoose} className="mt-6.5">
      Choose folder
    </Button>
  </div>
);
