// How to install the application on the device in hand. Nobody has to be signed in for it.
import { wireOffer } from './offer.ts'
import { offerPackage, wireSteps } from './steps.ts'

wireSteps()
wireOffer()
void offerPackage()
