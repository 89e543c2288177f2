import { createContext, useContext } from "react";

/**
 * Whether what is shown can't be changed, such as a game of a newer studio. Fields then don't open and nothing is paid
 * for; a button that changes something shouldn't be there.
 */
export const ReadOnly = createContext(false);

export const useReadOnly = () => useContext(ReadOnly);
