/*
 * Draws the top of a mail: subject, earlier mails, correspondents, folders, invitation and files.
 * `MailHeader` takes the files from the mail's own row, where `foldMail` has gathered them from
 * the rows below. `Files` decides which of them show at first and keeps whether the rest was
 * opened.
 */
import { Paperclip } from "lucide-react";
import { useState } from "react";
import type { Mail } from "../../../../../shared/reading/mail.ts";
import { withoutOverrides } from "../../content/content-tree.ts";
import { Attachments } from "../../content/media/attachments.tsx";
import { readMediaFile } from "../../content/media/media-file.ts";
import { Button } from "../../primitives/button.tsx";
import { writeEvent } from "../calendar/write-event.ts";
import type { DocumentRow } from "../document/document-row.ts";
import { FolderLinks } from "../folder-links.tsx";
import { OtherMails } from "./conversation.tsx";
import { Correspondents } from "./correspondents.tsx";

/**
 * The limit of 4 holds for all files that show at first. With more than 3 pictures, no picture is
 * among them.
 */
const FIRST_FILES = 4;
const MOST_PICTURES = 3;

interface MailHeaderProps {
  readonly row: DocumentRow;
  readonly mail: Mail;
}

/** What a mail begins with, below the earlier ones of its conversation. */
export function MailHeader({ row, mail }: MailHeaderProps) {
  return (
    <header className="pt-3 pb-2">
      <h2 dir="auto" className="text-2xl font-semibold tracking-tight wrap-anywhere">
        {row.source}
      </h2>
      <OtherMails of={row.id} side="earlier" />
      <Correspondents mail={mail} />
      <FolderLinks row={row} />
      {row.invitation && (
        <div className="pt-4 text-sm text-text-secondary">
          {writeEvent(row.invitation).map((line) => (
            <p key={line} dir="auto" className="wrap-anywhere">
              {withoutOverrides(line)}
            </p>
          ))}
        </div>
      )}
      {row.attachments.length > 0 && <Files files={row.attachments} />}
    </header>
  );
}

/** The pictures of a newsletter are many and say little. */
function Files({ files }: { files: DocumentRow["attachments"] }) {
  const [isWhole, setWhole] = useState(false);
  const isPicture = (file: (typeof files)[number]) => readMediaFile(file).kind === "picture";
  // The two lists split the files without loss, so the whole list is as long as `files` and the
  // button goes away once it shows.
  const pictures = files.filter(isPicture);
  const others = files.filter((file) => !isPicture(file));
  // Files that are no pictures come first. 2 documents with 5 pictures show the 2 and "Show all 7
  // files"; with 3 pictures, 4 files show and one waits. 5 pictures alone leave only the button
  // "Show 5 pictures".
  const first = [...others, ...(pictures.length > MOST_PICTURES ? [] : pictures)].slice(0, FIRST_FILES);
  const shown = isWhole ? [...others, ...pictures] : first;
  return (
    <section aria-label="Attachments" className="pt-4 pb-1 text-sm">
      {shown.length > 0 && <Attachments files={shown} />}
      {shown.length < files.length && (
        <Button
          kind="quiet"
          size="small"
          icon={Paperclip}
          className="mt-1 -ml-2.5"
          onClick={() => setWhole(true)}
        >
          {others.length === 0 ? `Show ${files.length} pictures` : `Show all ${files.length} files`}
        </Button>
      )}
    </section>
  );
}
