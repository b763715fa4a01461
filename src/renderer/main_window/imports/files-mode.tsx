import { Select } from "../primitives/select.tsx";
import { suggestName } from "./new-source-fields.tsx";
import { nameWithoutEnding } from "./recognise-export.ts";

/** Names for the sources that several files become, each of which no other has. */
export function nameFiles(
  files: readonly { readonly name: string }[] | undefined,
  datastores: readonly { readonly name: string }[],
): readonly string[] | undefined {
  const taken = [...datastores];
  return files?.map((file) => {
    const name = suggestName(nameWithoutEnding(file.name), taken);
    taken.push({ name });
    return name;
  });
}

interface FilesModeProps {
  readonly isPerFile: boolean;
  readonly onChange: (isPerFile: boolean) => void;
}

/** Whether files of one kind that were chosen together stay together. */
export const FilesMode = ({ isPerFile, onChange }: FilesModeProps) => (
  <Select
    label="What the files become"
    value={isPerFile ? "each" : "one"}
    options={[
      { value: "one", label: "One source" },
      { value: "each", label: "One for each file" },
    ]}
    onChange={(mode) => onChange(mode === "each")}
  />
);
