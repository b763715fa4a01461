/*
 * Takes the path of an export, typed or chosen in a dialog, and shows the error and next step that
 * belong to it. The parent owns the paths: each edit goes out through onChange and comes back as a
 * prop. Up to one path can be edited as text, while several are only listed and can be cleared
 * together.
 */
import { X } from "lucide-react";
import type { NextStep } from "../../../../shared/imports/refusal.ts";
import { Button } from "../primitives/button.tsx";
import { Labelled, TextField } from "../primitives/field.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { type Choosable, labelOfChoice, listChoosable } from "./choosable.ts";
import type { Importer } from "./importers.ts";
import { nameOfPath } from "./recognise-export.ts";
import { StepButton } from "./step-button.tsx";

interface ExportFieldProps {
  readonly importer: Importer;
  /**
   * Empty when nothing is chosen. An emptied text field reports [] and not [""], because the
   * length decides which field is shown and which button stands out.
   */
  readonly paths: readonly string[];
  readonly error: string | null;
  /** What Kestrune can do about the error. */
  readonly nextStep: NextStep | undefined;
  /** What the system's dialog is open for. */
  readonly choosing: Choosable | undefined;
  readonly onStep: (step: NextStep) => void;
  /**
   * Only asks for the dialog. The button stays busy for as long as choosing names its choice.
   */
  readonly onChoose: (choosable: Choosable) => void;
  readonly onChange: (paths: readonly string[]) => void;
}

/** Files or a folder from the system's dialog, or any path that is typed. */
export function ExportField(props: ExportFieldProps) {
  // The first dialog button is primary only while there is no path. "Choose others" empties the
  // list, which brings back the text field with the focus in it.
  const { importer, paths, error, nextStep, choosing, onStep, onChoose, onChange } = props;
  const label = nameExport(importer);
  return (
    <div className="flex flex-col gap-2.5">
      {paths.length > 1 ? (
        <Labelled label={label} error={error}>
          {({ id }) => (
            <div className="flex items-center gap-1 rounded-md border border-border-default pr-0.5 pl-2.5">
              <output id={id} className="min-w-0 flex-1 truncate py-1.5" title={paths.join("\n")}>
                {paths.map(nameOfPath).join(", ")}
              </output>
              <IconButton icon={X} label="Choose others" onClick={() => onChange([])} />
            </div>
          )}
        </Labelled>
      ) : (
        <TextField
          label={label}
          placeholder="Choose it, or enter its path"
          value={paths[0] ?? ""}
          error={error}
          spellCheck={false}
          autoComplete="off"
          autoFocus={paths.length === 0}
          onChange={({ target }) => onChange(target.value ? [target.value] : [])}
        />
      )}
      <div className="flex flex-wrap items-center gap-2">
        {nextStep && <StepButton kind="primary" step={nextStep} onStep={onStep} />}
        {listChoosable(importer).map((choosable, index) => (
          <Button
            key={choosable}
            kind={paths.length > 0 || index > 0 ? "normal" : "primary"}
            busy={choosing === choosable}
            onClick={() => onChoose(choosable)}
          >
            {labelOfChoice(choosable, importer)}
          </Button>
        ))}
        <span className="text-text-tertiary">or drop it anywhere in this window</span>
      </div>
    </div>
  );
}

/**
 * Names the field after what the importer accepts. An importer with a main file that isn't in use
 * takes an "Export", whatever else it supports.
 */
function nameExport({ guide, supportsDirectory, supportsMultipleFiles }: Importer): string {
  if (guide.mainFile && !guide.mainFile.isInUse) return "Export";
  // Only a strict true means that nothing but a folder will do. Another truthy value allows both,
  // so an importer of several files then gets "Files or folder", and one of a single file "File or
  // folder".
  if (supportsDirectory === true) return "Folder";
  const file = supportsMultipleFiles ? "Files" : "File";
  return supportsDirectory ? `${file} or folder` : file;
}
