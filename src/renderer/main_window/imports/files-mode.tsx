import { Select } from "../primitives/select.tsx";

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
