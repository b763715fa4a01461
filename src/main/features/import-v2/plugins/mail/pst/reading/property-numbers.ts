/** The sets of named properties, by the reader's numbers for them. */
const ADDRESS = 2;
const APPOINTMENT = 4;
const MEETING = 5;

/** A number that holds in all archives, or the set and name by which each archive has a number of its own. */
export type PropertyNumber = number | readonly [set: number, name: number];

/** Where the texts of an item stand. The first that is there counts. */
export const TEXT_PROPERTIES = {
  messageClass: [0x001a],
  subject: [0x0037],
  senderName: [0x0c1a],
  // Within a company, the second is a path in its directory.
  senderEmail: [0x5d01, 0x0c1f],
  to: [0x0e04],
  cc: [0x0e03],
  bcc: [0x0e02],
  internetMessageId: [0x1035],
  conversationTopic: [0x0070],
  conversationId: [0x3013],
  location: [[APPOINTMENT, 0x8208]],
  requiredAttendees: [
    [APPOINTMENT, 0x823b],
    [MEETING, 0x0006],
  ],
  optionalAttendees: [[APPOINTMENT, 0x823c]],
  // Such as "every Tuesday from 8:00 AM to 8:30 AM", and the time zone in which that holds.
  recurrence: [[APPOINTMENT, 0x8232]],
  recurrenceTimeZone: [[APPOINTMENT, 0x8234]],
  displayName: [0x3001],
  givenName: [0x3a06],
  surname: [0x3a11],
  companyName: [0x3a16],
  title: [0x3a17],
  // The address for letters, else that at work, else that at home.
  postalAddress: [0x3a15, [ADDRESS, 0x801b], [ADDRESS, 0x801a]],
  email1: [[ADDRESS, 0x8083]],
  email2: [[ADDRESS, 0x8093]],
  email3: [[ADDRESS, 0x80a3]],
  workAddress: [[ADDRESS, 0x801b]],
  homeAddress: [[ADDRESS, 0x801a]],
  otherAddress: [[ADDRESS, 0x801c]],
  mobilePhone: [0x3a1c],
  businessPhone: [0x3a08],
  homePhone: [0x3a09],
  primaryPhone: [0x3a1a],
  secondBusinessPhone: [0x3a1b],
  secondHomePhone: [0x3a2f],
  companyPhone: [0x3a57],
  assistantPhone: [0x3a2e],
  callbackPhone: [0x3a02],
  carPhone: [0x3a1e],
  radioPhone: [0x3a1d],
  otherPhone: [0x3a1f],
  pager: [0x3a21],
  businessFax: [0x3a24],
  homeFax: [0x3a25],
  otherFax: [0x3a23],
  isdnNumber: [0x3a2d],
  telexNumber: [0x3a2c],
  textPhone: [0x3a4b],
  nickname: [0x3a4f],
  webPage: [[ADDRESS, 0x802b]],
  businessWebPage: [0x3a51],
  personalWebPage: [0x3a50],
} as const satisfies Record<string, readonly PropertyNumber[]>;

export const DATE_PROPERTIES = {
  creation: 0x3007,
  submission: 0x0039,
  delivery: 0x0e06,
  modification: 0x3008,
  start: [APPOINTMENT, 0x820d],
  end: [APPOINTMENT, 0x820e],
  // The last day of a series.
  recurrenceEnd: [APPOINTMENT, 0x8236],
  // Older versions know only the second.
  birthday: [ADDRESS, 0x80de],
  birthdayElsewhere: 0x3a42,
} as const satisfies Record<string, PropertyNumber>;

/** Whether an appointment takes whole days, and whether it comes again. */
export const FLAG_PROPERTIES = {
  allDay: [APPOINTMENT, 0x8215],
  repeats: [APPOINTMENT, 0x8223],
} as const satisfies Record<string, PropertyNumber>;

export type TextProperty = keyof typeof TEXT_PROPERTIES;
export type DateProperty = keyof typeof DATE_PROPERTIES;
export type FlagProperty = keyof typeof FLAG_PROPERTIES;
