import { createContext, useContext } from 'react';

/** Unread notices per application key; the window's notice store fills it. */
export const AppUnreadNoticesContext = createContext<Readonly<Record<string, number>>>({});

export const useAppUnreadNotices = (): Readonly<Record<string, number>> => useContext(AppUnreadNoticesContext);
