import { Media } from "./media.tsx";
import "../content.css";

type Attributes = Readonly<Record<string, unknown>>;

/** The files that belong to a text. Several pictures stand side by side. */
export const Attachments = ({ files }: { files: readonly Attributes[] }) => (
  <div className="content-attachments">
    {files.map((attributes, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
      <Media key={index} attributes={attributes} />
    ))}
  </div>
);
