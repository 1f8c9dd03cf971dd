import { authApi, type EnterpriseSession, setAuthToken } from '../../api';

/** The development server accepts this token as its company's owner. */
const developmentToken = 'development-sign-in';

/** The development server's session, or undefined if no server responds. */
export async function signIn(token = developmentToken): Promise<EnterpriseSession | undefined> {
  setAuthToken(token);
  try {
    return await authApi.getMe();
  } catch {
    return undefined;
  }
}
