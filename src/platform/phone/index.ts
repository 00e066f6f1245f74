import { App } from '@capacitor/app'
import { pressBack } from '../back-key'
import { bluetooth } from '../bluetooth'
import { credentials } from '../credentials'
import { pictures } from '../pictures'
import { runtime } from '../runtime'
import { phoneBluetooth } from './bluetooth'
import { phoneCredentials } from './credentials'
import { phonePictures } from './pictures'
import { phoneRuntime } from './runtime'

/**
 * Replaces browser functions, such as those for Bluetooth and pictures, with functions of the phone. The camera scanner remains the
 * browser's, because that one also works on phones without Google services. Dialling isn't replaced either.
 */
export function installNativeImplementations(): void {
  Object.assign(bluetooth, phoneBluetooth)
  Object.assign(credentials, phoneCredentials)
  Object.assign(pictures, phonePictures)
  Object.assign(runtime, phoneRuntime)
  void App.addListener('backButton', pressBack)
}
