/** Whose photo an avatar shows. The kit knows no calls, so whoever does hands the hook in before anything is drawn. */

type UsePhoto = (contactId: string | undefined) => string | null;

let usePhoto: UsePhoto = () => null;

export const setContactPhotos = (hook: UsePhoto): void => {
  usePhoto = hook;
};

/** The photo as a data URL; null without one, and while it loads. */
export const useContactPhoto: UsePhoto = (contactId) => usePhoto(contactId);
