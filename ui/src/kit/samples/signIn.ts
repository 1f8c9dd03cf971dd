import { authApi, type EnterpriseSession, setAuthToken } from '../../api';

/** The development server knows this token as the owner of its company. */
const developmentToken = 'development-sign-in';

/** The development server's session, or nothing where none answers. */
export async function signIn(token = developmentToken): Promise<EnterpriseSession | undefined> {
  setAuthToken(token);
  try {
    return await authApi.getMe();
  } catch {
    return undefined;
  }
}
