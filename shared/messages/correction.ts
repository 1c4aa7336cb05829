/** What the text of a correction begins with: it is stored as a message of its own, and the first one stays as it was. */
export const correctionOpening = '✎ ';

/** Stands for a correction whose text only the phone knows. */
export const hiddenCorrection = '[消息已修改，请在手机上查看]';
