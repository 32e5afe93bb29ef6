/** This event says that the user has changed the phone numbers or their settings. */
export const NUMBERS_CHANGED = "halvery:twilio-numbers-reload";

export const announceNumbersChanged = (): void =>
  void window.dispatchEvent(new Event(NUMBERS_CHANGED));
