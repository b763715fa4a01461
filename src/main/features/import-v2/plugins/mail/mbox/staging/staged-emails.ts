import { Pages } from "../../../../../../libs/pages.ts";
import type { TempDatabase } from "../../../../framework/temp-database.ts";
import type { KnownBlocks } from "../../../../pipeline/known-blocks.ts";
import { isFromElsewhere } from "../../../../shared/with-source-file.ts";
import type { CompactEmailProvenance } from "../blocks/email-provenance.ts";
import type { ThreadedEmail } from "../blocks/threaded-email.ts";
import type { EmailMessage } from "../conversion/email-message.ts";
import { threadIdOf } from "../thread-id-of.ts";

export const STAGED_EMAIL_TABLE = "mbox_staged_emails";
/** Also of mails that are read back at once. */
export const STAGED_EMAIL_BATCH_SIZE = 250;

export interface ThreadSummary {
  readonly threadId: string;
  readonly messageCount: number;
}

/** What the vault has from earlier imports, and which archive is read now. */
export interface EarlierEmails {
  readonly knownBlocks: Pick<KnownBlocks, "find" | "metadataOf">;
  readonly sourceFile: string;
}

interface StagedEmailRow {
  readonly id: number;
  readonly unique_email_id: string;
  readonly sort_timestamp: number;
  readonly email_json: string;
  readonly text_content: string | null;
  readonly html_content: string | null;
}

/** What tells a message apart from others. */
interface MessageIdentity {
  /** In milliseconds since the epoch. */
  readonly storedTime: number;
  readonly contentHash: string;
}

interface PendingEmail {
  readonly email: EmailMessage;
  readonly identity: MessageIdentity;
}

const TABLES = [
  `CREATE TABLE IF NOT EXISTS ${STAGED_EMAIL_TABLE} (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    thread_id TEXT NOT NULL,
    unique_email_id TEXT NOT NULL,
    sort_timestamp INTEGER NOT NULL,
    date_value TEXT,
    subject TEXT,
    email_json TEXT NOT NULL,
    text_content TEXT,
    html_content TEXT
  ) STRICT`,
  `CREATE INDEX IF NOT EXISTS idx_mbox_staged_emails_thread_sort
   ON ${STAGED_EMAIL_TABLE} (thread_id, sort_timestamp, id)`,
  "CREATE TABLE IF NOT EXISTS mbox_email_names (name TEXT PRIMARY KEY, content_hash TEXT NOT NULL) WITHOUT ROWID",
  `DELETE FROM ${STAGED_EMAIL_TABLE}`,
  "DELETE FROM mbox_email_names",
];

/** Keeps the mails of an archive in the import's database until they are read back by their threads. */
export class StagedEmails {
  /** Of the added mails, those that came before. The import keeps only one of them. */
  readonly copies = { emailCount: 0, attachmentCount: 0 };
  readonly #database: TempDatabase;
  readonly #earlier: EarlierEmails | undefined;
  readonly #pages = new Pages<PendingEmail>(STAGED_EMAIL_BATCH_SIZE);

  constructor(database: TempDatabase, earlier?: EarlierEmails) {
    this.#database = database;
    this.#earlier = earlier;
  }

  async initializeStagedEmailTable(): Promise<void> {
    await this.#database.batch(TABLES.map((sql) => ({ sql })));
  }

  add(email: EmailMessage, identity: MessageIdentity): void {
    const page = this.#pages.add({ email, identity });
    if (page) this.#write(page);
  }

  flush(): void {
    this.#write(this.#pages.end());
  }

  /**
   * Where the archive breaks off within a mail, the vault may have the whole of it. Of a text, only its size tells. Gives the
   * name of the mail that was left to the vault.
   */
  leaveLastToVault(breaksOff: boolean): string | undefined {
    const sql = `SELECT id, unique_email_id AS uid, email_json ->> '$.size' AS size
      FROM ${STAGED_EMAIL_TABLE} ORDER BY id DESC LIMIT 1`;
    const last = this.#database.get<{ id: number; uid: string; size: number }>(sql);
    const known = last && this.#earlier?.knownBlocks.metadataOf(last.uid);
    if (!known) return undefined;
    const { size = 0 } = (known.original ?? {}) as Partial<CompactEmailProvenance>;
    if (!breaksOff && last.size >= size) return undefined;
    this.#database.run(`DELETE FROM ${STAGED_EMAIL_TABLE} WHERE id = ?`, last.id);
    return last.uid;
  }

  /** The thread whose first mail is the oldest comes first. */
  listThreads(): ThreadSummary[] {
    return this.#database.all<ThreadSummary>(`
      SELECT thread_id AS threadId, COUNT(*) AS messageCount FROM ${STAGED_EMAIL_TABLE}
      GROUP BY thread_id ORDER BY MIN(sort_timestamp), MIN(id)`);
  }

  *iterateThreadEmails(threadId: string, pageSize = STAGED_EMAIL_BATCH_SIZE): Generator<ThreadedEmail[]> {
    let timestamp = Number.MIN_SAFE_INTEGER;
    let id = 0;
    let sequence = 0;
    while (true) {
      const page = this.#database.page<StagedEmailRow>(
        `SELECT id, unique_email_id, sort_timestamp, email_json, text_content, html_content
         FROM ${STAGED_EMAIL_TABLE}
         WHERE thread_id = ? AND (sort_timestamp, id) > (?, ?) ORDER BY sort_timestamp, id LIMIT ?`,
        threadId,
        timestamp,
        id,
        pageSize,
      );
      const last = page.at(-1);
      if (!last) return;
      const firstSequence = sequence;
      yield page.map((row, index) => toThreadedEmail(row, threadId, firstSequence + index));
      [timestamp, id, sequence] = [last.sort_timestamp, last.id, sequence + page.length];
    }
  }

  #write(page: readonly PendingEmail[]): void {
    this.#database.transactionSync(() => {
      for (const { email, identity } of page) this.#insert(email, identity);
    });
  }

  #insert(email: EmailMessage, identity: MessageIdentity): void {
    const { rawContent: _, textContent, htmlContent, ...compact } = email;
    this.#database.run(
      `INSERT INTO ${STAGED_EMAIL_TABLE} (thread_id, unique_email_id, sort_timestamp, date_value, subject,
         email_json, text_content, html_content)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      threadIdOf(email),
      this.#generateUniqueEmailId(email, identity),
      parseSortTimestamp(email.date),
      email.date,
      email.subject,
      JSON.stringify(compact),
      textContent,
      htmlContent,
    );
  }

  /** Copies of a mail share a name. Others that would, as for want of a Message-ID, are told apart by their content. */
  #generateUniqueEmailId(email: EmailMessage, { storedTime, contentHash }: MessageIdentity): string {
    const { id, attachments } = email;
    const shared = `${id}-${storedTime}`;
    const own = `${shared}-${contentHash.slice(0, 12)}`;
    // What was told apart once stays so, also when the other one is gone.
    const isOther =
      this.#earlier?.knownBlocks.find(own) !== undefined ||
      this.#hasOther(shared, contentHash) ||
      (!id && this.#isTakenElsewhere(shared, email, storedTime > 0));
    const name = isOther ? own : shared;
    if (!this.#claimName(name, contentHash)) {
      this.copies.emailCount += 1;
      this.copies.attachmentCount += attachments.length;
    }
    return name;
  }

  #hasOther(name: string, contentHash: string): boolean {
    const sql = "SELECT 1 FROM mbox_email_names WHERE name = ? AND content_hash <> ?";
    return this.#database.get(sql, name, contentHash) !== undefined;
  }

  /** Whether the vault calls another mail so, from another archive. */
  #isTakenElsewhere(name: string, email: EmailMessage, isDated: boolean): boolean {
    const known = this.#earlier?.knownBlocks.metadataOf(name);
    if (!known?.original || !isFromElsewhere(known, this.#earlier!.sourceFile)) return false;
    const { subject, participants, size } = known.original as Partial<CompactEmailProvenance>;
    const isAlike = subject === email.subject && participants?.from === email.from;
    return !(isAlike && (isDated || size === email.size));
  }

  /** Whether no mail had the name before. */
  #claimName(name: string, contentHash: string): boolean {
    const { changes } = this.#database.run(
      "INSERT OR IGNORE INTO mbox_email_names (name, content_hash) VALUES (?, ?)",
      name,
      contentHash,
    );
    return changes > 0;
  }
}

/** Milliseconds since the epoch, which also stands for an unknown date. */
export const parseSortTimestamp = (date: string | null): number => (date && Date.parse(date)) || 0;

function toThreadedEmail(row: StagedEmailRow, threadId: string, threadSequence: number): ThreadedEmail {
  return {
    ...(JSON.parse(row.email_json) as EmailMessage),
    textContent: row.text_content,
    htmlContent: row.html_content,
    id: row.unique_email_id,
    threadId,
    threadSequence,
  };
}
