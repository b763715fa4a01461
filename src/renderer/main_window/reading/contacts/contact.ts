type Fields = Readonly<Record<string, unknown>>;

/** What stands beside the name of a contact. */
export interface Contact {
  /** Nicknames, and how the name is spoken. */
  readonly otherNames: readonly string[];
  /** What the contact does, and where, such as "Baker, Mill". */
  readonly position: string;
  /** Photos that the card only names. Nothing is fetched. */
  readonly photoAddresses: readonly string[];
}

/** Cards without a person are called by their company or nickname, which is then not told again. */
export function readContact(shape: readonly unknown[], properties: Fields, calledBy: string): Contact | null {
  if (shape[2] !== "contact") return null;
  const { nicknames, nickname, phonetic_name, photo_uris } = properties;
  const { job_title, titles = job_title, roles, department } = properties;
  const { organization, organizations = organization } = properties;
  const listOthers = (...values: readonly unknown[]) => {
    // Departments stand behind their company: "Mill / Flour".
    const texts = new Set(values.flat().flatMap((text) => (text ? String(text).split(" / ") : [])));
    texts.delete(calledBy);
    return [...texts];
  };
  return {
    otherNames: listOthers(nicknames, nickname, phonetic_name),
    position: listOthers(titles, roles, department, organizations).join(", "),
    photoAddresses: Array.isArray(photo_uris) ? photo_uris.map(String) : [],
  };
}
